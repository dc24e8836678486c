/*
 * Tests the channel over a real socket against a fake daemon, which each test steers through the
 * handshake by hand. `open` starts a connection attempt and records what the callbacks hear;
 * `connect` also completes the handshake. Clocks are faked only in part, so that network traffic
 * keeps flowing while timeouts or ping intervals are skipped.
 */
import { once } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FAKE_CHALLENGE, type FakeDaemon, startFakeDaemon } from "../machine-daemon/fake-daemon.ts";
import type { ManagedDaemonConnectInfo } from "../service-client/managed-daemon-connect-info.ts";
import { CONNECT_TIMEOUT_MS, DesktopCodexTerminalDaemonChannel } from "./desktop-codex-terminal-daemon-channel.ts";

const capabilities = ["codex_tui_remote_renderer_v1", "native_agent_image_batch_upload_v1"];
const HUNG_UP = "The Codex connection to this forgebay closed.";
const OUTDATED = "This forgebay needs a newer local service before Codex can open in Terminal.";

let server: FakeDaemon;
beforeEach(async () => {
  server = await startFakeDaemon();
});
afterEach(() => {
  vi.useRealTimers();
  server.close();
});

/**
 * `changes` replaces parts of the connection details, and `lookup` holds them back until it
 * resolves.
 */
function open(changes: Partial<ManagedDaemonConnectInfo> = {}, lookup?: Promise<void>) {
  const heard: unknown[] = [];
  const info = server.describe(changes);
  const resolveConnectInfo = vi.fn(async () => {
    await lookup;
    return info;
  });
  const channel = new DesktopCodexTerminalDaemonChannel({
    allowWake: true,
    controlPlaneClient: {} as never,
    instanceId: "i1",
    // Both callbacks write to one list, so tests can check their order as well.
    onClose: (error) => heard.push(["closed", error?.message]),
    onMessage: ({ type }) => heard.push(type),
    resolveConnectInfo,
  });
  // Turns success and failure into a plain string, so an attempt that fails before the test looks
  // at it causes no unhandled rejection.
  const outcome = channel.connect().then(
    () => "connected",
    ({ message }: Error) => message,
  );
  return { channel, heard, info, outcome, resolveConnectInfo };
}

async function connect() {
  const opened = open();
  const daemon = await server.admit({ capabilities });
  expect(await opened.outcome).toBe("connected");
  return { ...opened, daemon };
}

test("matches responses to requests by id and type, and passes on the terminal's messages", async () => {
  const { channel, daemon, heard, resolveConnectInfo } = await connect();
  expect(resolveConnectInfo).toHaveBeenCalledWith(expect.objectContaining({ wakeSource: "desktop_workbench_open" }));
  // The first payload brings its own `requestId`, which the channel must replace with a fresh one.
  const requests = [channel.request({ type: "a", requestId: "own" }, "x_result"), channel.request({}, "x_result")];
  const [{ requestId }, { requestId: other }] = [await daemon.receive(), await daemon.receive()];
  expect([requestId, other]).toEqual([
    expect.stringMatching(/^[0-9a-f]{32}$/),
    expect.not.stringMatching(String(requestId)),
  ]);
  // Has the right id but the wrong type, so it must neither settle the request nor reach the
  // terminal.
  daemon.send({ type: "y_result", requestId });
  // A thread's messages come in one frame, with all their pictures.
  daemon.send({ type: "codex_tui_data", requestId, data: "x".repeat(33 * 1024 ** 2) });
  // The responses arrive in reverse order, yet each must settle its own request.
  daemon.send({ type: "x_result", requestId: other, n: 2 });
  daemon.send({ type: "x_result", requestId, n: 1 });
  expect(await Promise.all(requests)).toMatchObject([{ n: 1 }, { n: 2 }]);

  // The message itself is heard first, then the end without an error, because the channel closes
  // its side in reply.
  daemon.send({ type: "codex_tui_new_thread_closed" });
  await vi.waitFor(() =>
    expect(heard).toEqual(["codex_tui_data", "codex_tui_new_thread_closed", ["closed", undefined]]),
  );
  expect(() => channel.send({})).toThrow("Codex Terminal is not connected to this forgebay.");
});

test("a pending request fails with the reason: a closed connection, a timeout or invalid data", async () => {
  const { channel, daemon, heard } = await connect();
  const answer = channel.request({}, "x_result");
  // Drops the connection without a closing handshake.
  daemon.socket.terminate();
  await expect(answer).rejects.toThrow(HUNG_UP);
  expect(heard).toEqual([["closed", HUNG_UP]]);

  const second = await connect();
  // Faked after connecting and before the request, so the request's timer runs on the fake clock.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const late = second.channel.request({}, "x_result", 500);
  vi.advanceTimersByTime(500);
  await expect(late).rejects.toThrow("Timed out waiting for x_result.");
  const last = second.channel.request({}, "x_result");
  // Valid JSON, but not an object. A single frame like this ends the channel and fails what is
  // pending.
  second.daemon.socket.send("[]");
  await expect(last).rejects.toThrow("The local Orvane service returned invalid data.");
});

test("closes the connection when the machine stops answering pings, but not when it's only idle", async () => {
  // Must come before connecting, because the ping interval starts as soon as the daemon is
  // accepted.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { channel, daemon, heard } = await connect();
  // Five rounds of 15 seconds make 75 seconds, longer than the 45 seconds of silence that end the
  // connection below.
  for (let tick = 0; tick < 5; tick += 1) {
    // Listens before the clock moves, or the ping could be missed.
    const pinged = once(daemon.socket, "ping");
    vi.advanceTimersByTime(15_000);
    await pinged;
    // Once this response has arrived, so has the pong.
    const answer = channel.request({}, "x_result");
    daemon.send({ type: "x_result", requestId: (await daemon.receive()).requestId });
    await answer;
  }
  expect(heard).toEqual([]);
  // A paused socket reads no pings and so sends no pongs, while the connection itself stays open.
  daemon.socket.pause();
  vi.advanceTimersByTime(45_000);
  await expect.poll(() => heard).toEqual([["closed", HUNG_UP]]);
});

test.each([
  ["without image uploads", { capabilities: capabilities.slice(0, 1) }, OUTDATED],
  ["of another version", { capabilities, protocolVersion: 2 }, OUTDATED],
])("a daemon %s is refused", async (_name, ready, message) => {
  const { outcome } = open();
  const { socket } = await server.admit(ready);
  // The channel must hang up by itself; the daemon's side does nothing here.
  await once(socket, "close");
  expect(await outcome).toBe(message);
});

test("recovers a machine once if it closes the connection, but never if it stays silent", async () => {
  const issueGrant = vi.fn(server.describe().issueGrant);
  const { heard, info, outcome } = open({ issueGrant });
  // The first round is the original attempt, the second the one after the recovery. Each closes
  // only after a grant was asked for, so the connection breaks in the middle of the handshake.
  for (let attempt = 0; attempt < 2; attempt += 1) {
    const daemon = await server.accept();
    daemon.send(FAKE_CHALLENGE);
    await vi.waitFor(() => expect(issueGrant).toHaveBeenCalledTimes(attempt + 1));
    daemon.socket.close();
  }
  expect(await outcome).toBe(HUNG_UP);
  // Each attempt asks for its grant with a new request id.
  expect(new Set(issueGrant.mock.calls.map(([{ requestId }]) => requestId)).size).toBe(2);
  expect(heard).toEqual([["closed", HUNG_UP]]);
  expect(info.recover).toHaveBeenCalledOnce();

  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const silent = open();
  // The daemon takes the first message and then says nothing, so only the time limit can end the
  // attempt.
  await (await server.accept()).receive();
  vi.advanceTimersByTime(CONNECT_TIMEOUT_MS);
  expect(await silent.outcome).toBe("Timed out connecting to the local Orvane service.");
  expect(silent.info.recover).not.toHaveBeenCalled();
});

test("closing ends a connection attempt at once, at any step, and nothing connects later", async () => {
  const never = new Promise<never>(() => {});
  // The three attempts hang at different steps: asking for a grant, recovering the machine, and
  // looking up the connection details.
  const asking = open({ issueGrant: () => never });
  const daemon = await server.accept();
  daemon.send(FAKE_CHALLENGE);
  await daemon.receive();
  const recovering = open({ recover: () => never });
  (await server.accept()).socket.close();
  const lookup = Promise.withResolvers<void>();
  const looking = open({}, lookup.promise);
  // Reading the address would be the first sign of an attempt to connect after the closing.
  const readAddress = vi.spyOn(looking.info, "wsUrl", "get");
  for (const { channel, outcome } of [asking, recovering, looking]) {
    channel.close();
    expect(await outcome).toBe("Codex Terminal closed.");
  }
  // The lookup succeeds only after its channel was closed, so its result must go unused.
  lookup.resolve();
  await once(daemon.socket, "close");
  expect(readAddress).not.toHaveBeenCalled();
});
