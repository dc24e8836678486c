/*
 * Sends one message in slow parts over a real local connection, and checks that the silence check
 * lets it finish.
 */
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { endWhenSilent } from "./end-when-silent.ts";

test("a message that takes minutes to arrive doesn't count as silence, though it delays all pongs", async () => {
  const server = new WebSocketServer({ host: "127.0.0.1", port: 0 });
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  onTestFinished(() => socket.terminate());
  const upgraded = once(socket, "upgrade");
  const [machine] = (await once(server, "connection")) as [WebSocket];
  const [{ socket: connection }] = (await upgraded) as [IncomingMessage];
  // Only intervals are faked, as the sockets need the real timers. This must precede
  // `endWhenSilent`, which starts its interval at once.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  endWhenSilent(socket);
  // The machine stops reading, so no ping is answered. Without the arriving data, the third tick
  // would end the connection.
  machine.pause();

  const ends = Promise.race([once(socket, "message"), once(socket, "close")]);
  for (let part = 0; part < 8; part++) {
    // Also settles when the connection ends, so a failure doesn't leave the loop waiting.
    const arrival = Promise.race([once(connection, "data"), ends]);
    machine.send("part ", { fin: part === 7 });
    await arrival;
    vi.advanceTimersByTime(15_000);
  }
  expect(String((await ends)[0])).toBe("part ".repeat(8));
});
