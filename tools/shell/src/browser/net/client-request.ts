/*
 * Turns one request to the probe pages into Node-style events. After end(), the exchange's
 * callbacks lead to one outcome, "response", "error" or "abort", followed by "close"; whatever
 * arrives once #over is set is dropped.
 */
import { EventEmitter } from "node:events";
import type { NetRequestOptions, PlatformClientRequest } from "../../../../../apps/desktop/src/platform/net.ts";
import type { Exchange, ProbePages } from "./probe-pages.ts";

/** A request whose answer's status matters, not its body. */
export class ClientRequest extends EventEmitter implements PlatformClientRequest {
  readonly #pages: ProbePages;
  readonly #options: NetRequestOptions;
  #exchange: Exchange | null = null;
  #over = false;

  constructor(pages: ProbePages, options: NetRequestOptions) {
    super();
    this.#pages = pages;
    this.#options = options;
  }

  end(): void {
    if (this.#exchange || this.#over) return;
    const { url, method = "GET", redirect = "follow" } = this.#options;
    this.#exchange = this.#pages.request({
      url,
      method,
      onRedirect: (statusCode, redirectUrl) => {
        if (redirect === "follow") return true;
        // If a listener calls abort() here, the error below is dropped, since the request is
        // already over.
        if (redirect === "manual") this.#emit("redirect", statusCode, method, redirectUrl);
        this.#finish("error", new Error(redirect === "manual" ? "Redirect was cancelled" : "Redirects are refused"));
        return false;
      },
      onResponse: (statusCode) => this.#finish("response", { statusCode }),
      onError: (name) => this.#finish("error", new Error(`net::${name}`)),
    });
  }

  abort(): void {
    if (this.#over) return;
    this.#finish("abort");
    this.#exchange?.abort();
  }

  #finish(event: string, ...args: unknown[]): void {
    if (this.#over) return;
    // Set before emitting, so that a listener that calls abort() changes nothing, and neither does
    // the error that a probe page still reports after a response.
    this.#over = true;
    this.emit(event, ...args);
    this.emit("close");
  }

  #emit(event: string, ...args: unknown[]): void {
    if (!this.#over) this.emit(event, ...args);
  }
}
