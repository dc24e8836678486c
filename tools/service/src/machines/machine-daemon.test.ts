/*
 * Plays a client that talks to the machines' daemons over TLS WebSockets, from the first frame to
 * tunnels, terminals and pictures. `greet` connects, sends one frame and returns the answer, which
 * is a challenge if the machine accepts the frame. `requestGrant` has the signed-in user exchange
 * that challenge for a grant, which the test then sends over the same connection. The tests share
 * one service and one user, so a test that breaks the service has to restore it.
 */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import net from "node:net";
import { MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { TTY_CONTROL_REQUIRED_CAPABILITIES } from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import { afterAll, beforeAll, expect, test } from "vitest";
import { WebSocket } from "ws";
import { type Service, startService } from "../service.ts";
import { type SignedInUser, signIn } from "../testing.ts";

const init = { type: "control_auth_init", version: 1, capabilities: [...TTY_CONTROL_REQUIRED_CAPABILITIES] };
/**
 * The added capability decides which challenge comes back: version 2 for `signed`, version 1 for
 * `init`.
 */
const signed = { ...init, capabilities: [...init.capabilities, MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY] };

let service: Service;
let user: SignedInUser;
const sockets: WebSocket[] = [];

beforeAll(async () => {
  service = await startService();
  user = signIn(service, "user_mira");
  // The routes are known only once the service has started. A static import of the module would
  // run before that, so it is imported here, after the variable is set.
  Object.assign(process.env, { ORVANE_HOST_ROUTES: service.environment.ORVANE_HOST_ROUTES });
  await import("../route-hosts.ts");
});
afterAll(async () => {
  for (const socket of sockets) socket.terminate();
  // Either one is undefined if `beforeAll` failed before setting it.
  await user?.close();
  await service?.close();
});

/** Sends the first frame to a listener and hears the answer. */
async function greet(frame: object, address = "32123-sbx-harbor-api.ports.example/ws") {
  const ca = readFileSync(service.environment.SSL_CERT_FILE!);
  const socket = new WebSocket(`wss://${address}`, { ca });
  sockets.push(socket);
  // Listens before the connection opens, so that no early frame is lost.
  const frames = listen(socket);
  const send = (next: object) => socket.send(JSON.stringify(next));
  // `once` rejects if the socket emits an error first, so a refused upgrade makes `greet` itself
  // reject with the reason.
  await once(socket, "open");
  send(frame);
  return { send, next: frames.next, answer: await frames.next() };
}

async function requestGrant({ type: _, version, ...challenge }: Record<string, unknown>, change: object = {}) {
  // The rest of the challenge goes back unchanged. Only a version 2 challenge adds
  // `protocolVersion`, and `change` comes last so that a test can override any member.
  const request = { ...challenge, requestId: "r1", ...(version === 2 && { protocolVersion: 2 }), ...change };
  const { grant, expectedConfirmation } = await user.call("managedDaemonControlGrants:issueForViewer", request);
  return { frame: { type: "control_auth_grant", version, grant }, expectedConfirmation };
}

test.each([
  ["a signed grant", signed, 2],
  ["an older, shared-key grant", init, 1],
])("a machine admits a client with %s, and connects it to its ports", async (_name, first, version) => {
  const { send, next, answer } = await greet(first);
  expect(answer).toMatchObject({ type: "control_auth_challenge", version });
  const { frame, expectedConfirmation } = await requestGrant(answer);
  send(frame);
  // The confirmation reaches the client by two ways, from the issuer of the grant and from the
  // machine, and both must agree.
  expect(await next()).toEqual({
    type: "control_ready",
    protocolVersion: 1,
    capabilities: ["codex_tui_remote_renderer_v1", "native_agent_image_batch_upload_v1"],
    authConfirmation: expectedConfirmation,
  });

  const channel = { channelId: "c1" };
  send({ type: "tcp_open", requestId: "r2", ...channel, host: "localhost", port: 3000 });
  expect(await next()).toMatchObject({ type: "tcp_open_result", status: "ok" });
  const request = "GET /health HTTP/1.1\r\nhost: localhost\r\nconnection: close\r\n\r\n";
  send({ type: "tcp_data", ...channel, data: Buffer.from(request).toString("base64") });
  // Reads just the first frame of the response, which is enough because the status line comes
  // first.
  expect(Buffer.from(String((await next()).data), "base64").toString()).toContain("200 OK");
});

test("a machine refuses terminals without a CLI, and parts of an unknown picture", async () => {
  const { send, next, answer } = await greet(signed);
  send((await requestGrant(answer)).frame);
  // Takes `control_ready` out of the queue. Otherwise the loop would compare it with the first
  // outcome, and each later answer with the wrong row.
  await next();
  const request = { requestId: "r", rendererCodexVersion: "0.166.0" };
  const picture = { batchId: "b", imageId: "i", partIndex: 0, offsetBytes: 0, sizeBytes: 1, sha256: "0".repeat(64) };
  // Sends the next frame only after the answer to the previous one, so answers pair with frames by
  // order. The first two rows differ only in `sessionPath`, without which the probe is invalid
  // before the missing CLI matters.
  for (const [frame, outcome] of [
    [{ type: "codex_tui_probe", ...request, threadId: "t", sessionPath: "/s" }, "managed_codex_unavailable"],
    [{ type: "codex_tui_probe", ...request, threadId: "t" }, "invalid_request"],
    [{ type: "codex_tui_new_thread_probe", ...request }, "probe_failed"],
    [{ type: "native_agent_image_part_write_v1", requestId: "r", ...picture, data: "eA==" }, "batch_not_found"],
  ] as const) {
    send(frame);
    expect(JSON.stringify(await next())).toContain(outcome);
  }
});

// An awake machine answers with an HTTP status: 502 for a port without a listener, 404 for a path
// that isn't the listener's own, even if it belongs to the other listener. A sleeping machine
// closes the connection without a response, which the client reports as a hang-up.
test.each([
  ["another path", "32123-sbx-harbor-api.ports.example/", "404"],
  ["another port", "3000-sbx-harbor-api.ports.example/ws", "502"],
  ["the session listener's path", "32123-sbx-harbor-api.ports.example/.glimmet/ws/browser", "404"],
  ["a machine that sleeps", "32123-sbx-ledger-docs.ports.example/ws", "socket hang up"],
])("a connection to %s fails", async (_name, address, reason) => {
  await expect(greet(signed, address)).rejects.toThrow(reason);
});

test.each([
  ["another protocol version", { ...signed, version: 2 }],
  ["an unknown member", { ...signed, browserChannel: "passkey" }],
  ["no capabilities", { ...signed, capabilities: [] }],
])("a machine refuses a first frame with %s", async (_name, first) => {
  expect((await greet(first)).answer).toMatchObject({ type: "error", code: "invalid_auth_init" });
});

test("a machine refuses a grant of another version or for another challenge", async () => {
  // This grant is valid, but for the challenge of the first connection. The second connection has
  // a challenge of its own and must refuse it.
  const other = await requestGrant((await greet(signed)).answer);
  const { send, next, answer } = await greet(signed);
  send(other.frame);
  expect(await next()).toMatchObject({ type: "error", code: "forbidden" });
  // Here the issuer refuses, so no frame reaches the machine.
  await expect(requestGrant(answer, { protocolVersion: 3 })).rejects.toThrow('"protocolVersion" is wrong');

  const late = await greet(signed);
  // `signed` gets a version 2 challenge, so a fitting grant in a version 1 frame must still fail.
  late.send({ ...(await requestGrant(late.answer)).frame, version: 1 });
  expect(await late.next()).toMatchObject({ type: "error", code: "forbidden" });
});

/**
 * Turns the socket's events into a queue to await. At most one of the two lists has entries: a
 * frame is stored only if nobody waits, and a caller waits only if no frame is stored.
 */
function listen(socket: WebSocket): { next(): Promise<Record<string, unknown>> } {
  const waiting: ((frame: Record<string, unknown>) => void)[] = [];
  const received: Record<string, unknown>[] = [];
  socket.on("message", (data) => {
    const frame = JSON.parse(String(data)) as Record<string, unknown>;
    const next = waiting.shift();
    if (next) next(frame);
    else received.push(frame);
  });
  return {
    next() {
      const frame = received.shift();
      return frame ? Promise.resolve(frame) : new Promise((resolve) => waiting.push(resolve));
    },
  };
}

// The client never starts the TLS handshake, so no WebSocket exists yet that could be closed. The
// listener has to drop the bare connection.
test("the machines can go down while a connection has sent nothing yet", async () => {
  const silent = net.connect(443, "32123-sbx-harbor-api.ports.example");
  await once(silent, "connect");
  // Starts waiting before the fault, because the connection may close while `fail` is still
  // running.
  const closed = once(silent, "close");
  await service.control.machines.fail({ kind: "refuse" });
  await closed;
  await service.control.machines.recover();
});
