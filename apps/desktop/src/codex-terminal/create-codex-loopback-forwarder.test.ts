/*
 * Tests the forwarder over real loopback sockets, with a fake channel in the machine's place.
 * `start` creates a forwarder whose channel records the frames it gets, and `connect` plays the
 * CLI, giving either an open socket or the status of a refusal. The tests go from admission
 * through the order and limits of frames to shutdown. Both helpers add what they open to one
 * shared list, which is emptied after each test.
 */
import { once } from "node:events";
import net from "node:net";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import { afterEach, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type CodexLoopbackForwarder, createCodexLoopbackForwarder } from "./create-codex-loopback-forwarder.ts";

const MIB = 1024 ** 2;
const open: { close(): unknown }[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so the next test starts with
  // none. A forwarder that a test has already closed returns at once.
  await Promise.all(open.splice(0).map((each) => each.close()));
});

async function start(transformRendererFrame?: (frame: { data: string; signal: AbortSignal }) => Promise<string>) {
  const forwarder = await createCodexLoopbackForwarder({
    token: "secret",
    // Passes errors on unchanged, so tests can compare the message that was thrown.
    normalizeAttachmentError: (error) => error as Error,
    transformRendererFrame,
  });
  open.push(forwarder);
  const sent: (string | Buffer)[] = [];
  // A plain object, so a test can raise `bufferedAmount` to play a machine that reads too slowly.
  const remote = {
    channelId: "c",
    bufferedAmount: 0,
    send: vi.fn((frame: string | Buffer) => void sent.push(frame)),
    close: vi.fn(),
  };
  // Has to come before the first frame: without a channel, the forwarder closes the renderer with
  // 1011.
  forwarder.setChannel(remote);
  return { forwarder, remote, sent };
}

/** Returns the socket, or the HTTP status with which the connection was refused. */
async function connect(
  { url }: CodexLoopbackForwarder,
  headers: Record<string, string> = { authorization: "Bearer secret" },
) {
  const socket = new WebSocket(url, { headers });
  open.push({ close: () => socket.terminate() });
  const { promise, resolve } = Promise.withResolvers<WebSocket | number | undefined>();
  socket.on("unexpected-response", (_request, { statusCode }) => resolve(statusCode));
  // Terminating a socket that is still connecting emits an error, which would be thrown without a
  // listener.
  socket.on("open", () => resolve(socket)).on("error", () => {});
  // The cast hides the number, so callers that expect a refusal compare the result with a status.
  return (await promise) as WebSocket;
}

test("accepts a single renderer, with the token, and only once", async () => {
  const { forwarder } = await start();
  // Wrong case, wrong scheme and no token. The token is checked before the single place, so these
  // attempts don't use it up.
  for (const authorization of ["Bearer Secret", "Basic secret", ""]) {
    expect(await connect(forwarder, { authorization, origin: "https://website.example" })).toBe(401);
  }
  // A client can reset its connection during the upgrade.
  const hasty = net.connect(Number(new URL(forwarder.url).port), "127.0.0.1");
  // Resets the connection once the request is written. The forwarder needs its own error listener
  // on the connection, or the reset could end the process.
  hasty.write("GET / HTTP/1.1\r\nHost: x\r\nConnection: upgrade\r\nUpgrade: websocket\r\n\r\n", () =>
    hasty.resetAndDestroy(),
  );
  await once(hasty, "close");
  const renderer = await connect(forwarder);
  await forwarder.rendererAccepted;
  expect(await connect(forwarder)).toBe(409);
  renderer.close();
  await once(renderer, "close");
  // The place stays taken after the renderer has left: the answer is 409, not a new connection.
  expect(await connect(forwarder)).toBe(409);
  expect((await fetch(forwarder.url.replace("ws", "http"))).status).toBe(404);
});

test("frames keep their order and kind in both directions", async () => {
  const gate = Promise.withResolvers<void>();
  const { forwarder, sent } = await start(async ({ data }) => {
    if (data === "slow") await gate.promise;
    return data.toUpperCase();
  });
  const renderer = await connect(forwarder);
  renderer.send("slow");
  renderer.send(Buffer.from("bytes"));
  renderer.send("fast");
  gate.resolve();
  // The binary frame skips the transformation but still takes its turn between the two text
  // frames.
  await vi.waitFor(() => expect(sent).toEqual(["SLOW", Buffer.from("bytes"), "FAST"]));

  const heard: unknown[] = [];
  renderer.on("message", (data, isBinary) => heard.push([String(data), isBinary]));
  const data = { type: "codex_tui_data", channelId: "c" };
  // Neither this message nor the next one may reach the renderer: the first carries no data, and
  // the second mentions a local image but can't be parsed.
  forwarder.sendRemoteMessage({ type: "codex_tui_closed", channelId: "c", reason: "client_closed", detail: "" });
  forwarder.sendRemoteMessage({ ...data, encoding: "utf8", data: "localImage without JSON" });
  forwarder.sendRemoteMessage({ ...data, encoding: "utf8", data: "{}" });
  // Base64 data is decoded to a buffer, so it arrives as a binary frame with the text "xx".
  forwarder.sendRemoteMessage({ ...data, encoding: "base64", data: "eHg=" });
  await vi.waitFor(() =>
    expect(heard).toEqual([
      ["{}", false],
      ["xx", true],
    ]),
  );
});

test("forwards a machine's thread with all its pictures in one frame", async () => {
  const { forwarder } = await start();
  const renderer = await connect(forwarder);
  // If the forwarder refuses the frame, the close event settles the race, and the test fails at
  // once instead of timing out.
  const heard = Promise.race([once(renderer, "message"), once(renderer, "close")]);
  // More than the 16 MiB allowed towards the machine, but well below the 128 MiB allowed towards
  // the renderer.
  const data = "x".repeat(17 * MIB);
  forwarder.sendRemoteMessage({ type: "codex_tui_data", channelId: "c", encoding: "utf8", data });
  expect((await heard)[0]).toHaveLength(data.length);
});

// Both rows lie exactly on a limit: 2 × 8 MiB is 16 MiB, and 1024 is the highest number of frames.
// Only going above a limit ends the terminal.
test.each<[string, string[], number]>([
  ["bytes", ["x".repeat(8 * MIB), "x".repeat(8 * MIB)], 2],
  ["frames", Array(1024).fill("x"), 1024],
])("queued %s are forwarded up to their limit", async (_name, frames, count) => {
  const gate = Promise.withResolvers<void>();
  const { forwarder, remote, sent } = await start(async ({ data }) => {
    await gate.promise;
    return data;
  });
  const renderer = await connect(forwarder);
  for (const frame of frames) renderer.send(frame);
  gate.resolve();
  await vi.waitFor(() => expect(sent).toHaveLength(count));
  expect(remote.close).not.toHaveBeenCalled();
});

test("a full queue or a frame that can't be transformed ends the attachment with its reason", async () => {
  // This step never finishes by itself. It has to reject on abort, because `close` waits until the
  // queue is idle.
  const stuck = await start(({ signal }) => untilAborted(new Promise(() => {}), signal));
  const flooding = await connect(stuck.forwarder);
  // Sends 1025 frames, one above the limit. The first stays in progress and counts as well, while
  // the bytes stay far below their own limit.
  for (let frame = 0; frame <= 1024; frame += 1) flooding.send("x");
  expect(await stuck.forwarder.attachmentFailure).toMatchObject({
    message: "Codex renderer input exceeded the local forwarding limit.",
  });

  const { forwarder, remote, sent } = await start(async () => {
    throw new Error("No such picture.");
  });
  const renderer = await connect(forwarder);
  renderer.send("a");
  renderer.send("b");
  const [code, reason] = await once(renderer, "close");
  expect([code, String(reason)]).toEqual([1011, "local image attachment failed"]);
  expect(await forwarder.attachmentFailure).toMatchObject({ message: "No such picture." });
  // Neither frame reaches the machine. The channel is closed once, although both the failure and
  // the socket's later close event ask for it.
  expect([sent, remote.close.mock.calls.length]).toEqual([[], 1]);
});

test("a machine that stops reading ends the terminal instead of filling the memory", async () => {
  const { forwarder, remote, sent } = await start();
  const renderer = await connect(forwarder);
  // The machine's backlog is exactly at the limit, so a single byte more is too much. The close
  // code is 1013 here, not the 1011 of a failed attachment.
  remote.bufferedAmount = 16 * MIB;
  renderer.send("x");
  const [code] = await once(renderer, "close");
  expect([code, sent, remote.close.mock.calls.length]).toEqual([1013, [], 1]);
});

test("closing ends all connections, also one that never sent anything", async () => {
  const { forwarder } = await start();
  // A bare TCP connection without any request, which the server would otherwise keep waiting for.
  const silent = net.connect(Number(new URL(forwarder.url).port), "127.0.0.1");
  silent.on("error", () => {});
  await once(silent, "connect");
  // Listens before closing starts, so the event can't be missed.
  const closed = once(silent, "close");
  // The second call returns early, so closing twice neither throws nor repeats the cleanup.
  await Promise.all([forwarder.close(), forwarder.close()]);
  await closed;
  await expect(forwarder.rendererAccepted).rejects.toThrow("listener closed before a client connected");
  // Even the 404 answer is gone, since nothing listens on the port any more.
  await expect(fetch(forwarder.url.replace("ws", "http"))).rejects.toThrow();
});
