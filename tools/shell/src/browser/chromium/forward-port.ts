import { connect, createServer } from "node:net";

/** Lets a second port of this computer lead to the first. It doesn't keep the process alive. */
export function forwardPort(from: number, to: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const server = createServer((client) => {
      const target = connect(to, "127.0.0.1");
      const end = () => {
        client.destroy();
        target.destroy();
      };
      client.on("error", end).on("close", end).pipe(target);
      target.on("error", end).on("close", end).pipe(client);
    });
    server.once("error", reject).listen(from, "127.0.0.1", resolve).unref();
  });
}
