/*
 * Drives the bridge with a real loopback connection on the local side and a scripted tunnel on the
 * other. `begin` connects a client, takes the accepted socket and returns both, with `emit` to
 * play the machine's events and `sent` to show what reached it. Nothing flows until a test calls
 * `bridge`, which lets it choose what happens before the tunnel is ready. Tests of timeouts
 * replace only `setTimeout` and `clearTimeout`, so socket traffic still runs in real time and has
 * to be awaited before the clock is moved.
 */
import { once } from "node:events";
import net, { type AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type BridgedConnection,
  type BridgedExecSocket,
  bridgeExecSocketToLocalSocket,
} from "./bridge-exec-socket-to-local-socket.ts";
import { decodeBase64 } from "./lent-bytes.ts";

let server: net.Server;
beforeEach(async () => {
  // An accepted connection stays paused, so its bytes wait until a test or `bridge` resumes it.
  server = net.createServer({ pauseOnConnect: true }).listen(0, "127.0.0.1");
  await once(server, "listening");
});
afterEach(() => {
  vi.useRealTimers();
  server.close();
});

/** A program that connects, its accepted connection and a tunnel that does what the test says. */
async function begin(readyState: BridgedExecSocket["readyState"] = 0) {
  const client = net.connect((server.address() as AddressInfo).port, "127.0.0.1");
  const [localSocket] = (await once(server, "connection")) as [net.Socket];
  // Holds one listener per event name, which is enough because the bridge adds one for each.
  const listeners = new Map<string, (event: object) => void>();
  const sent: string[] = [];
  const execSocket: BridgedExecSocket = {
    binaryType: "nodebuffer",
    readyState,
    addEventListener: (name, listener) => void listeners.set(name, listener as (event: object) => void),
    close: vi.fn(),
    on: (name, listener) => void listeners.set(name, listener),
    pause: vi.fn(),
    // The pong comes back within the call, so the bridge starts its silence timer without a
    // further turn of the event loop.
    ping: () => listeners.get("pong")!({}),
    resume: vi.fn(),
    send(data, callback) {
      sent.push(String(data));
      // Bytes count as sent at once, so the bridge's count of unsent bytes falls back to zero
      // after each `send`.
      callback?.();
    },
  };
  const onDisconnected = vi.fn();
  const bridge = (details: Partial<BridgedConnection> = {}) => {
    const connection = { localSocket, remotePort: 80, onDisconnected, ...details };
    const joined = bridgeExecSocketToLocalSocket({ execSocket, ...connection });
    // Adding a `data` listener doesn't restart a socket that was paused explicitly, so this has
    // to, after the bridge has attached its listeners.
    localSocket.resume();
    return joined;
  };
  const emit = (name: string, event: object = {}) => listeners.get(name)!(event);
  // Resolves to the whole answer, or to the error code, such as `ECONNRESET`, if the connection
  // breaks. Catching it here also covers tests that never await it.
  const answer = text(client).catch((error: NodeJS.ErrnoException) => error.code);
  return { answer, bridge, client, emit, execSocket, localSocket, onDisconnected, sent };
}

const OPENING = '{"host":"localhost","port":80}';

test("a request that began before the tunnel was ready arrives complete, and so does its answer", async () => {
  const { answer, bridge, client, emit, localSocket, sent } = await begin();
  client.write("GET / HTTP/1.1\r\nHost: local");
  const head = await new Promise<Buffer>((resolve) => {
    localSocket.once("data", resolve).resume();
  });
  localSocket.pause();
  // Reads the first bytes and puts them back, as the preview router does before it hands a
  // connection over.
  localSocket.unshift(head);
  bridge();
  client.write("host\r\n\r\n");
  // Both pieces must have arrived before the tunnel opens, or the test wouldn't show that they are
  // held. `bytesRead` doesn't count the returned bytes twice.
  await vi.waitFor(() => expect(localSocket.bytesRead).toBe("GET / HTTP/1.1\r\nHost: localhost\r\n\r\n".length));
  emit("open");
  await vi.waitFor(() => expect(sent.join("|")).toBe(`${OPENING}|GET / HTTP/1.1\r\nHost: local|host\r\n\r\n`));
  // These 12,000,000 bytes far exceed the 1 MiB that may wait, and the close follows at once, so
  // the bridge must deliver them after the tunnel is gone.
  const lastBytes = "answer".repeat(2_000_000);
  emit("message", { data: Buffer.from(lastBytes) });
  emit("close", { code: 1000 });
  expect((await answer) === lastBytes).toBe(true);
});

const REQUEST = "POST /orders HTTP/1.1\r\nHost: localhost\r\nContent-Length: 0\r\n\r\n";

test("a request whose connection closes before the tunnel is open is never sent", async () => {
  const { bridge, client, emit, localSocket, onDisconnected, sent } = await begin();
  bridge();
  client.write(REQUEST);
  await once(localSocket, "data");
  client.destroy();
  await vi.waitFor(() => expect([onDisconnected.mock.calls.length, localSocket.destroyed]).toEqual([1, true]));
  // The bridge is over by now, so a late `open` must not even send the opening message.
  emit("open");
  expect(sent).toEqual([]);
});

test.each([
  ["request", REQUEST, "HTTP/1.1 200 OK\r\n\r\ndone", 60_000],
  ["command", "PING", "+PONG", 999],
])("a half-closed connection gets the answer to its %s, and ends a second after that", async (...row) => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const [, question, reply, thinkingMs] = row;
  const { answer, bridge, client, emit, localSocket, onDisconnected, sent } = await begin();
  bridge();
  client.end(question);
  await once(localSocket, "end");
  // The tunnel isn't open and the question is still unsent, so no silence is measured yet.
  vi.advanceTimersByTime(60_000);
  emit("open");
  expect(sent).toEqual([OPENING, question]);
  vi.advanceTimersByTime(thinkingMs);
  emit("message", { data: Buffer.from(reply) });
  // The reply restarted the second of silence: after 999 ms the connection is still there, and 1
  // ms more ends it.
  vi.advanceTimersByTime(999);
  expect(onDisconnected).not.toHaveBeenCalled();
  vi.advanceTimersByTime(1);
  expect(onDisconnected).toHaveBeenCalledOnce();
  expect(await answer).toBe(reply);
});

test("when a program reads slowly after ending its sending half, the machine doesn't count as silent", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { answer, bridge, client, emit, localSocket, onDisconnected } = await begin(1);
  bridge();
  client.end("PING");
  await once(localSocket, "end");
  client.pause();
  // A write of 8 MiB leaves the socket waiting for a drain, and during that wait the bridge starts
  // no silence timer.
  const half = "x".repeat(8 * 1024 * 1024);
  emit("message", { data: Buffer.from(half) });
  vi.advanceTimersByTime(60_000);
  expect(onDisconnected).not.toHaveBeenCalled();
  client.resume();
  await once(localSocket, "drain");
  // The clock has stood still since the drain, so the timer started there can't fire before this
  // second half arrives.
  emit("message", { data: Buffer.from(half) });
  await once(localSocket, "drain");
  vi.advanceTimersByTime(1_000);
  expect((await answer) === half + half).toBe(true);
});

test("a browser is told when its machine can't be reached, but not after a part of the machine's answer", async () => {
  const unreachableAnswer = Buffer.from("HTTP/1.1 503 Service Unavailable\r\n\r\n");
  const early = await begin();
  early.bridge({ unreachableAnswer });
  early.client.end(REQUEST);
  await once(early.localSocket, "end");
  // Code 1000 is normally clean, but before `open` any close means that the machine wasn't
  // reached.
  early.emit("close", { code: 1000 });
  expect(await early.answer).toBe(String(unreachableAnswer));

  const late = await begin(1);
  late.bridge({ unreachableAnswer });
  // Once a part of the answer is out, a 503 would end up inside it, so the bridge resets the
  // connection instead.
  late.emit("message", { data: Buffer.from("HTTP/1.1 200 OK\r\n") });
  late.emit("close", { code: 1006 });
  expect(await late.answer).toBe("ECONNRESET");
});

test("an unfinished request is refused after 5 s, and a program that sends nothing never is", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const silent = await begin(1);
  silent.bridge();
  const { answer, bridge, client, execSocket, localSocket, onDisconnected, sent } = await begin(1);
  bridge();
  client.write("GET /");
  await once(localSocket, "data");
  // This also passes the 500 ms check for a lone word, which must not let the beginning of an HTTP
  // request through.
  vi.advanceTimersByTime(5_000);
  expect(await answer).toMatch(/^HTTP\/1\.1 408 Request Timeout\r\n/);
  expect(sent).toEqual([OPENING]);
  expect(execSocket.close).toHaveBeenCalledOnce();
  expect(onDisconnected).toHaveBeenCalledOnce();
  vi.advanceTimersByTime(60_000);
  // The header timer starts with the first incomplete bytes, so a connection without any has no
  // deadline.
  expect(silent.onDisconnected).not.toHaveBeenCalled();
  silent.client.destroy();
  await vi.waitFor(() => expect(silent.onDisconnected).toHaveBeenCalledOnce());
});

test("a program that sends one word and waits for the answer doesn't count as a browser", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { bridge, client, localSocket, sent } = await begin(1);
  bridge();
  client.write("JDWP-Handshake");
  await once(localSocket, "data");
  // The word is held back at first, since it could still be the beginning of a request.
  expect(sent).toEqual([OPENING]);
  vi.advanceTimersByTime(500);
  expect(sent).toEqual([OPENING, "JDWP-Handshake"]);
  client.destroy();
});

test("a program that reads slowly gets all bytes unchanged", async () => {
  const { answer, bridge, emit } = await begin(1);
  bridge();
  // Makes 12.5 MiB in 200 pieces. Neighbours have different letters, so a piece that is lost,
  // swapped or overwritten while it waits changes the result.
  const pieces = Array.from({ length: 200 }, (_, index) => String.fromCharCode(97 + (index % 26)).repeat(64 * 1024));
  for (const piece of pieces) emit("message", { data: decodeBase64(Buffer.from(piece).toString("base64")) });
  emit("close", { code: 1000 });
  expect((await answer) === pieces.join("")).toBe(true);
});

test("a tunnel that failed before the bridge was created resets the local connection", async () => {
  const { answer, bridge, onDisconnected } = await begin(3);
  // No event will come from a tunnel that is already closed, so the bridge has to look at
  // `readyState` itself.
  bridge();
  expect(await answer).toBe("ECONNRESET");
  expect(onDisconnected).toHaveBeenCalledOnce();
});

test("a program that never reads the last bytes is disconnected when the bridge is closed", async () => {
  const { bridge, client, emit, localSocket, onDisconnected } = await begin(1);
  client.pause();
  const joined = bridge();
  emit("message", { data: Buffer.alloc(64 * 1024 * 1024) });
  emit("close", { code: 1000 });
  // The clean close ended the bridge, but the socket stays until its 64 MiB are written, which a
  // paused client prevents.
  expect(localSocket.destroyed).toBe(false);
  joined.close();
  expect(localSocket.destroyed).toBe(true);
  // The clean close has reported the end already, and `close` must not report it again.
  expect(onDisconnected).toHaveBeenCalledOnce();
  client.destroy();
});
