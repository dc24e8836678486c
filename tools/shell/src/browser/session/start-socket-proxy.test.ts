/*
 * Runs the socket proxy on a real port and sends it WebSocket handshakes whose Host header names
 * the proxy's own port. The hook's call count tells whether a handshake came back to the proxy a
 * second time.
 */
import { once } from "node:events";
import { createServer, request } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { startSocketProxy } from "./start-socket-proxy.ts";

test("the proxy refuses to connect to itself, by any name, but reaches another server at the same port", async () => {
  let calls = 0;
  // Cancels from the tenth call on, so that a proxy that does call itself fails the test instead
  // of looping forever.
  const proxy = await startSocketProxy({ run: async () => ({ cancel: ++calls > 9 }) });
  onTestFinished(() => void proxy.close());
  const { port } = proxy.address() as AddressInfo;
  const ask = (host: string) => {
    const headers = { host: `${host}:${port}`, connection: "upgrade", upgrade: "websocket" };
    return request({ port, headers }).end();
  };
  for (const [at, host] of ["127.0.0.1", "localhost", "0.0.0.0", "[::ffff:127.0.0.1]"].entries()) {
    await once(ask(host), "error");
    // One more call for each name: the hook saw the handshake once, and the connection ended
    // before the proxy could receive it again.
    expect(calls, host).toBe(at + 1);
  }
  const neighbour = createServer().on("upgrade", (_request, socket) => socket.end("HTTP/1.1 418 Here\r\n\r\n"));
  onTestFinished(() => void neighbour.close());
  await once(neighbour.listen(port, "::1"), "listening");
  const [answer] = await once(ask("[::1]"), "response");
  expect(answer.statusCode).toBe(418);
});
