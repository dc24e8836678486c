import { once } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FAKE_CHALLENGE, type FakeDaemon, startFakeDaemon } from "../../machine-daemon/fake-daemon.ts";
import type { ManagedDaemonConnectInfo } from "../../service-client/managed-daemon-connect-info.ts";
import { DirectDaemonProxyExecSocket } from "./direct-daemon-proxy-exec-socket.ts";

let server: FakeDaemon;
beforeEach(async () => {
  server = await startFakeDaemon();
});
afterEach(() => {
  vi.useRealTimers();
  server.close();
});

function begin(changes: Partial<ManagedDaemonConnectInfo> = {}) {
  const info = server.describe(changes);
  const socket = new DirectDaemonProxyExecSocket(async () => info, "box", "i1", false);
  const events: unknown[] = [];
  socket.addEventListener("open", () => events.push("open"));
  socket.addEventListener("message", ({ data }) => events.push(String(data)));
  socket.addEventListener("error", ({ data }) => events.push(data.message));
  socket.addEventListener("close", ({ code }) => events.push(code));
  const see = (expected: unknown[]) => vi.waitFor(() => expect(events).toEqual(expected));
  return { events, info, see, socket };
}

const send = (socket: DirectDaemonProxyExecSocket, data: string | Uint8Array) =>
  new Promise((resolve) => socket.send(data, (error) => resolve(error?.message)));
const encode = (text: string) => Buffer.from(text).toString("base64");

test("bytes sent while the channel opens follow in order, on the channel that the daemon names", async () => {
  const { see, socket } = begin();
  const { requestId } = socket;
  expect(await send(socket, '{"port":80}')).toBe("Daemon proxy control websocket is not ready.");
  const daemon = await server.admit();
  await see(["open"]);

  expect(await send(socket, Buffer.from("x"))).toBe("Daemon proxy handshake has not been sent.");
  expect(await send(socket, "80")).toBe("Daemon proxy expected JSON handshake payload.");
  expect(await send(socket, '{"port":"65536"}')).toBe("Daemon proxy handshake is missing a valid port.");
  expect(await send(socket, '{"port":"80"}')).toBeUndefined();
  expect(await send(socket, '{"port":80}')).toBe("Daemon proxy handshake has already been sent.");
  const { channelId } = socket;
  expect(await daemon.receive()).toEqual({ type: "tcp_open", requestId, channelId, host: "localhost", port: 80 });

  const sent = [send(socket, Buffer.from("one")), send(socket, Buffer.from("two"))];
  expect(socket.bufferedAmount).toBe(6);
  daemon.send({ type: "tcp_open_result", requestId: "another", status: "error" });
  daemon.send({ type: "tcp_open_result", requestId, status: "ok", channelId: " c2 " });
  expect(await Promise.all(sent)).toEqual([undefined, undefined]);
  expect(await daemon.receive()).toEqual({ type: "tcp_data", channelId: "c2", data: encode("one") });
  expect(await daemon.receive()).toEqual({ type: "tcp_data", channelId: "c2", data: encode("two") });

  daemon.socket.send("no frame");
  daemon.send({ type: "tcp_data", channelId, data: encode("stray") });
  daemon.send({ type: "tcp_data", channelId: "c2", data: "" });
  daemon.send({ type: "tcp_data", channelId: "c2", data: encode("answer") });
  daemon.send({ type: "tcp_closed", channelId: "c2", error: { message: "Reset." } });
  await see(["open", "answer", "Reset.", 1000]);
  expect(await daemon.receive()).toEqual({ type: "tcp_close", channelId: "c2" });
});

test("of many simultaneous connections, only a few at a time are opened to a machine", async () => {
  const sockets = Array.from({ length: 100 }, () => begin().socket);
  await vi.waitFor(() => expect(server.countClients()).toBe(32));
  // Connections that hang don't block the others.
  for (const [index, socket] of sockets.entries()) if (index % 32 > 0) socket.close();
  await vi.waitFor(() => expect(server.countClients()).toBe(4));
});

test("a port that opens after the connection has closed gets none of the data sent before", async () => {
  const { see, socket } = begin();
  const daemon = await server.admit();
  await see(["open"]);
  socket.send('{"port":80}');
  const { channelId } = await daemon.receive();
  const sent = send(socket, Buffer.from("order"));
  socket.close();
  expect(await sent).toBe("Daemon proxy control websocket is not open.");
  expect(await daemon.receive()).toEqual({ type: "tcp_close", channelId });
});

test.each<[string, (daemon: Awaited<ReturnType<FakeDaemon["accept"]>>) => void, unknown[]]>([
  ["hangs up", ({ socket }) => socket.close(4001), [4001]],
  ["drops the connection", ({ socket }) => socket.terminate(), [1006]],
  ["is too old", ({ send }) => send({ type: "error", code: "auth_required", message: "Old." }), ["Old.", 1000]],
])("a machine that %s is recovered once, and then given up", async (_name, refuse, outcome) => {
  const { info, see, socket } = begin();
  refuse(await server.accept());
  refuse(await server.accept());
  await see(outcome);
  expect(info.recover).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ allowWake: false }));
  expect(await send(socket, "late")).toBeUndefined();
});

test("connects if the machine answers after its recovery", async () => {
  const { see } = begin();
  (await server.accept()).socket.terminate();
  await server.admit();
  await see(["open"]);
});

test("a grant that arrives after its connection was lost isn't used for the next one", async () => {
  const grants: PromiseWithResolvers<never>[] = [];
  const issueGrant = () => {
    grants.push(Promise.withResolvers());
    return grants.at(-1)!.promise;
  };
  const { events, socket } = begin({ issueGrant });
  const first = await server.accept();
  first.send(FAKE_CHALLENGE);
  await vi.waitFor(() => expect(grants).toHaveLength(1));
  first.socket.terminate();
  const second = await server.accept();
  expect(await second.receive()).toMatchObject({ type: "control_auth_init" });
  grants[0]!.reject(new Error("Late."));
  second.send(FAKE_CHALLENGE);
  await vi.waitFor(() => expect(grants).toHaveLength(2));
  expect(events).toEqual([]);
  socket.close();
  expect(events).toEqual([1000]);
  await once(second.socket, "close");
});

test("neither a silent daemon nor a silent port is waited for longer than 12 s", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const silent = begin();
  await (await server.accept()).receive();
  vi.advanceTimersByTime(12_000);
  await silent.see(["Timed out connecting daemon control websocket.", 1000]);

  const { events, see, socket } = begin();
  const daemon = await server.admit();
  await see(["open"]);
  socket.send('{"port":80}');
  await daemon.receive();
  vi.advanceTimersByTime(12_000);
  expect(events).toEqual(["open", "Timed out opening daemon TCP proxy channel.", 1000]);
});

test("a machine that vanishes silently is given up, but not one whose program doesn't read", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { see, socket } = begin();
  const daemon = await server.admit();
  await see(["open"]);
  socket.send('{"port":80}');
  const { channelId, requestId } = await daemon.receive();
  daemon.send({ type: "tcp_open_result", requestId, status: "ok" });
  await send(socket, Buffer.alloc(100_000));
  daemon.socket.pause();
  vi.advanceTimersByTime(60_000);
  const pong = new Promise<void>((resolve) => socket.on("pong", resolve));
  daemon.socket.resume();
  await pong;
  daemon.send({ type: "tcp_data", channelId, data: encode("read") });
  await see(["open", "read"]);

  daemon.socket.pause();
  vi.advanceTimersByTime(45_000);
  await see(["open", "read", 1006]);
});
