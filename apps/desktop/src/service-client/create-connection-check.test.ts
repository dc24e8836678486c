import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { createConnectionCheck } from "./create-connection-check.ts";

const servers: WebSocketServer[] = [];
beforeEach(() => void vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] }));
afterEach(() => {
  vi.useRealTimers();
  for (const server of servers.splice(0)) {
    for (const socket of server.clients) socket.terminate();
    server.close();
  }
});

/** A client whose call never gets an answer, since the server reads nothing more after its first pong. */
async function begin({ autoPong = true, isClosed = (): boolean => false } = {}) {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1", autoPong });
  servers.push(server);
  await once(server, "listening");
  const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}`);
  const check = createConnectionCheck({ isClosed });
  check.follow(socket);
  const [[peer, { socket: outgoing }], [{ socket: incoming }]] = (await Promise.all([
    once(server, "connection"),
    once(socket, "upgrade"),
    once(socket, autoPong ? "pong" : "open"),
  ])) as [[WebSocket, IncomingMessage], [IncomingMessage], unknown[]];
  peer.pause();
  void check.during(new Promise(() => {}));
  return { incoming, outgoing, socket };
}

test("while a call waits, a connection to a service that has gone silent is closed within 6 s", async () => {
  let isClosed = false;
  const { socket } = await begin({ isClosed: () => isClosed });
  vi.advanceTimersByTime(4_000);
  expect(socket.readyState).toBe(socket.OPEN);
  vi.advanceTimersByTime(2_000);
  expect((await once(socket, "close"))[0]).toBe(1006);
  isClosed = true;
  vi.advanceTimersByTime(2_000);
  expect(vi.getTimerCount()).toBe(0);
});

test("a connection stays open if the service never answers pings, or while a side sends a long message", async () => {
  const mute = await begin({ autoPong: false });
  const reading = await begin();
  reading.socket.send(Buffer.alloc(1024 * 1024));
  const speaking = await begin();
  speaking.outgoing.write(Buffer.from([0x82, 126, 0xff, 0xff]));
  for (let second = 0; second < 20; second += 2) {
    speaking.outgoing.write("more");
    await once(speaking.incoming, "data");
    vi.advanceTimersByTime(2_000);
  }
  for (const { socket } of [mute, reading, speaking]) expect(socket.readyState).toBe(socket.OPEN);
});
