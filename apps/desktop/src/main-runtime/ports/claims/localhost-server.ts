import { once } from "node:events";
import { createServer, Server } from "node:net";

/** What systems without IPv6 say. Nobody else can have the port there, either. */
const NO_IPV6_CODES = ["EAFNOSUPPORT", "EADDRNOTAVAIL"];

/** Also gets the connections to its port on ::1, where browsers look for "localhost" first. */
export class LocalhostServer extends Server {
  readonly #ipv6 = createServer((socket) => this.emit("connection", socket));

  /** Call it at once: until then, another user of the computer may take the port there. Fails when one has. */
  async listenOnIpv6(port: number): Promise<void> {
    this.#ipv6.listen(port, "::1");
    await once(this.#ipv6, "listening").catch((error: NodeJS.ErrnoException) => {
      if (!NO_IPV6_CODES.includes(error.code!)) throw error;
    });
    // A connection that can't be accepted, as when files run out, is its client's loss alone.
    this.#ipv6.on("error", () => {});
  }

  override close(callback?: (error?: Error) => void): this {
    this.#ipv6.close();
    return super.close(callback);
  }
}
