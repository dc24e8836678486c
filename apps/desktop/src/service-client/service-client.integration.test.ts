/*
 * Runs the real desktop client against a local service that has a backend, a control plane and
 * machines. The service starts once and is shared, while each test gets its own token file and
 * client and begins signed in as the first account. Tests cause faults through the service's
 * controls, and the cleanup after each test undoes the common ones. Where the client hides too
 * much, tests open a backend connection directly, through a relay or to a fake server.
 */
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { type AddressInfo, connect as connectTcp, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream";
import { connect } from "node:tls";
import { createManagedDaemonControlAuthHandshake } from "@orvane/forgebay-core/machine-protocols/control-auth-handshake";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { type Service, startService } from "../../../../tools/service/src/service.ts";
import { createDesktopAuthStorage, type DesktopAuthStorage } from "../sign-in/auth-storage.ts";
import { signInWithDesktopBrowser } from "../sign-in/browser-sign-in.ts";
import {
  buildConvexAuthStorageKey,
  CONVEX_AUTH_JWT_STORAGE_KEY,
  CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY,
} from "./account-namespace.ts";
import { connectBackend } from "./backend-connection.ts";
import { callWithTimeLimit } from "./call-convex-viewer-function.ts";
import { createDesktopControlPlaneClient, type DesktopControlPlaneClient } from "./control-plane-client.ts";
import {
  type ManagedDaemonConnectInfo,
  resolveDesktopManagedDaemonConnectInfo,
} from "./managed-daemon-connect-info.ts";

/**
 * Shared by the tests of this file, so changes to its store, such as a machine's port, last beyond
 * the test that makes them.
 */
let service: Service;
beforeAll(async () => {
  service = await startService();
});
afterAll(() => service.close());

let folder: string;
let storage: DesktopAuthStorage;
let client: DesktopControlPlaneClient;
beforeEach(async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), "service-client-"));
  storage = createDesktopAuthStorage(join(folder, "tokens.json"));
  // The client is created before anyone is signed in. It finds the session later because signIn
  // writes to the same storage.
  client = createDesktopControlPlaneClient({ desktopAuthStorage: storage, env: service.environment });
  await signIn(0);
});
afterEach(async () => {
  // The client closes first and the folder goes last, so the token file exists for as long as the
  // client may use it.
  await client.close();
  // Ends the outages and machine faults that a test has left behind; the next sign-in needs a
  // working control plane.
  await Promise.all([service.control.controlPlane.recover(), service.control.machines.recover()]);
  // One hour, in place of the zero that some tests set to get tokens that are expired from the
  // start.
  service.control.sessions.accessTokenLifetimeMs = 3_600_000;
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/** Signs in as one of the service's accounts. Plain requests stand in for the system's browser. */
function signIn(account: number) {
  // The storage keys are derived from the backend's address. With another namespace the client
  // would look under other keys and find no session.
  const namespace = service.addresses.backend;
  return signInWithDesktopBrowser({
    baseUrl: service.addresses.controlPlane,
    tokenStorageKey: buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, namespace),
    refreshTokenStorageKey: buildConvexAuthStorageKey(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace),
    storage,
    async openExternal(url) {
      const page = await (await fetch(url)).text();
      // The page offers one link per account, and the account number is the position of its link,
      // starting at 0.
      const links = [...page.matchAll(/href="([^"]*\/choose[^"]*account=[^"]*)"/g)].map(([, link]) => link);
      // The link comes from HTML, so its ampersands are unescaped first; it may also be relative
      // to the page.
      await fetch(new URL(links[account]!.replaceAll("&amp;", "&"), url));
    },
  });
}

/**
 * Counts since the service started, over several tests, so compare a count before with one after.
 */
const refreshes = () =>
  service.control.events.events.filter((event) => "path" in event && event.path === "/auth/refresh").length;

test("live values follow the account that signs in", async () => {
  const listenOn = (port: number) =>
    service.control.store.change(({ machines }) => {
      machines.find(({ alias }) => alias === "tidewatch")!.ports[0]!.port = port;
    });
  // This one subscription is kept through the lost connection and the change of account below; it
  // is never renewed by the test.
  const ports = await client.subscribeInstancePorts({ instanceId: "inst-tidewatch", onUpdate: () => {} });
  const seePorts = (expected: object[]) => vi.waitFor(() => expect(ports.getCurrentValue()).toMatchObject(expected));
  await seePorts([{ port: 5173 }]);
  // The port changes only after the connection is dropped, so 5174 can arrive only if the client
  // connects again and restores the subscription.
  service.control.backend.dropConnections();
  listenOn(5174);
  await seePorts([{ port: 5174 }]);

  await signIn(1);
  expect(await client.fetchViewerIdentity()).toMatchObject({ userId: "user_tomas" });
  // The second account gets no ports for this machine, so the first account's value must
  // disappear.
  await seePorts([]);
  listenOn(5175);
  // A round trip after the change gives a wrongly sent update time to arrive before the next
  // check.
  await client.fetchClaudeTokenStatus();
  expect(ports.getCurrentValue()).toEqual([]);
});

test("a session survives an outage of the control plane, and ends once its refresh token is revoked", async () => {
  const { controlPlane, sessions } = service.control;
  // Tokens issued from now on are expired at once. Signing in again replaces the one-hour token
  // from the setup, so the next call has to refresh.
  sessions.accessTokenLifetimeMs = 0;
  await signIn(0);
  await controlPlane.fail({ kind: "refuse" });
  await expect(client.fetchViewerIdentity()).rejects.toThrow("fetch failed");

  await controlPlane.recover();
  sessions.accessTokenLifetimeMs = 3_600_000;
  // Taken after the outage, so failed attempts made during it don't count.
  const before = refreshes();
  const viewers = await Promise.all([1, 2, 3, 4].map(() => client.fetchViewerIdentity()));
  expect(viewers).toEqual(Array(4).fill(expect.objectContaining({ userId: "user_mira" })));
  // The four calls start together with the same expired token and must share one refresh.
  expect(refreshes() - before).toBe(1);
  expect(await client.fetchInitRelayTokenForLocalCodexProxy()).toMatch(/^relay_/);

  sessions.accessTokenLifetimeMs = 0;
  await signIn(0);
  // The access token is expired and its refresh token now refused, so the client has no way left
  // to continue the session.
  sessions.revokeAll();
  await expect(client.fetchViewerIdentity()).rejects.toThrow("Desktop control plane auth is missing.");
  expect(await client.readStoredViewerUserId()).toBeNull();
});

test("a session survives if the service refuses its token before that expires", async () => {
  const key = buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, service.addresses.backend);
  // An extra character makes the token's signature wrong but leaves its expiry readable. The
  // client therefore sees no reason to renew until the service refuses the token.
  const spoil = async () => storage.setItem(key, `${await storage.getItem(key)}x`);
  await spoil();
  expect(await client.fetchInitRelayTokenForLocalCodexProxy()).toMatch(/^relay_/);
  // Spoils the token again, so that the second operation has to recover on its own.
  await spoil();
  expect(await client.fetchViewerIdentity()).toMatchObject({ userId: "user_mira" });
});

test("a connection waits for a token that can't be loaded yet", async () => {
  const token = await client.loadControlPlaneToken();
  // Fails on the first call only and gives the token from the second on, which explains the two
  // calls expected below.
  const loadToken = vi.fn(async () => token).mockRejectedValueOnce(new Error("offline"));
  const onAuthLost = vi.fn();
  const onFailed = vi.fn();
  const url = service.addresses.backend;
  const connection = connectBackend({ url, loadToken, onAuthLost, onFailed, tokenRetryMs: 1 });
  expect(await connection.call("query", "hello:getViewer", {})).toMatchObject({ userId: "user_mira" });
  expect(loadToken).toHaveBeenCalledTimes(2);
  // A token that can't be loaded for now must not be taken for a lost session.
  expect(onAuthLost).not.toHaveBeenCalled();
  await connection.close();
});

test("a backend that gives up on a connection does not take the client down", async () => {
  // Port 0 lets the system choose a free port, which is read back from the server once it listens.
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  server.on("connection", (socket) => socket.send('{"type":"FatalError","error":"Protocol violation"}'));
  // Resolved by onFailed, so the test waits for exactly that callback and hangs until its time
  // limit if it never comes.
  const failure = Promise.withResolvers<unknown>();
  const connection = connectBackend({
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    loadToken: async () => null,
    onAuthLost: () => {},
    onFailed: failure.resolve,
  });
  expect(await failure.promise).toMatchObject({ message: expect.stringContaining("Protocol violation") });
  await connection.close();
  server.close();
});

/** Connects to the backend by a relay that leaves the first attempts without an answer. */
async function connectByRelay({
  handshakeLimitMs,
  lostAttempts = 0,
}: {
  handshakeLimitMs?: number;
  lostAttempts?: number;
} = {}) {
  // Holds both ends of each relayed connection, so that a test can silence them and the cleanup
  // can destroy them.
  const sockets: Socket[] = [];
  const relay = createServer((socket) => {
    sockets.push(socket);
    // The socket is accepted but never answered. With lostAttempts 1 the first socket makes the
    // length 1 and is left alone; the second makes it 2 and is relayed. Onward sockets are added
    // only after that, so they don't disturb the count.
    if (sockets.length <= lostAttempts) return;
    const onward = connectTcp(Number(new URL(service.addresses.backend).port), "127.0.0.1");
    sockets.push(onward);
    // Ignores errors: an attempt that is given up just as its answer arrives ends with a connection reset.
    pipeline(socket, onward, socket, () => {});
  }).listen(0, "127.0.0.1");
  await once(relay, "listening");
  const connection = connectBackend({
    url: `http://127.0.0.1:${(relay.address() as AddressInfo).port}`,
    loadToken: client.loadControlPlaneToken,
    onAuthLost: () => {},
    onFailed: () => {},
    handshakeLimitMs,
  });
  // The connection closes first, or it might try to connect again. The sockets are destroyed
  // because closing the relay only stops new connections and leaves open ones alive.
  onTestFinished(async () => {
    await connection.close();
    for (const socket of sockets) socket.destroy();
    relay.close();
  });
  return { connection, sockets };
}

test("a call gets its answer even if its connection has died silently", async () => {
  // Only intervals are faked. Timeouts and sockets stay real, so network traffic goes on while the
  // test moves the intervals forward.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { connection, sockets } = await connectByRelay();
  // Makes sure that the connection is up and working before it goes silent.
  await connection.call("query", "hello:getViewer", {});
  // The sockets stay open but pass nothing on, so neither side is told of a close. New connections
  // get new sockets and are relayed as usual.
  for (const socket of sockets) socket.unpipe().pause();
  const answer = callWithTimeLimit(connection, "query", "userSettings:getForViewer", {});
  // Runs six seconds of interval ticks at once; the client has to notice the silence in them and
  // replace the connection.
  vi.advanceTimersByTime(6_000);
  expect(await answer).toEqual({});
});

test("a connection is made even if the first attempt gets no answer", async () => {
  // The short limit makes the client give up the unanswered attempt after 100 ms.
  const { connection } = await connectByRelay({ lostAttempts: 1, handshakeLimitMs: 100 });
  expect(await connection.call("query", "hello:getViewer", {})).toMatchObject({ userId: "user_mira" });
});

test("a refused client is told that it must be upgraded", async () => {
  const { backend } = service.control;
  const name = "hello:getViewer";
  // The marker may be the whole message, or stand in the data with more text after a colon.
  for (const fault of [{ message: "client_upgrade_required" }, { message: "", data: "client_upgrade_required:Now." }]) {
    backend.failFunction(name, { kind: "error", ...fault });
    await expect(client.fetchViewerIdentity()).rejects.toMatchObject({ name: "UpgradeRequiredError" });
  }
  // The cleanup after each test doesn't undo function faults, so this one is removed here.
  backend.failFunction(name, null);
});

type Frame = Record<string, unknown>;

/** Opens a machine's control listener; `change` may alter each frame on its way. */
async function openDaemon(info: ManagedDaemonConnectInfo, change: (frame: Frame) => Frame = (frame) => frame) {
  // Takes the number from the first entry that follows a space and starts with a dot: "a=1 .b=2"
  // would give 2.
  const port = Number(/ \.\S+=(\d+)/.exec(service.environment.ORVANE_HOST_ROUTES!)![1]);
  const socket = new WebSocket(info.wsUrl, {
    // The URL names the machine's own host, so the socket is led to the service's local port
    // instead.
    createConnection: () => connect({ host: "127.0.0.1", port, rejectUnauthorized: false }),
  });
  const handshake = createManagedDaemonControlAuthHandshake({
    audience: "exec",
    capabilities: ["tty_session_id_attach_or_create"],
    issueGrant: info.issueGrant,
    requestId: "request",
    target: info.target,
  });
  // Works on a copy, so an altered frame doesn't change the message that the handshake itself
  // holds.
  const send = (frame: object) => socket.send(JSON.stringify(change({ ...frame })));
  // Listens only from the moment it is called. Each call below follows a send without a pause, so
  // the reply can't arrive before the listener exists.
  const receive = async () => change(JSON.parse(String((await once(socket, "message"))[0])));
  try {
    await once(socket, "open");
    send(handshake.initMessage);
    send(await handshake.issueGrantForChallenge(await receive()));
    const ready = await receive();
    // The daemon refuses with a frame, not by closing, so its code is turned into an error that
    // tests can match.
    if (ready.type === "error") throw new Error(String(ready.code));
    // The client's half of the check: it throws if the daemon's confirmation doesn't fit this
    // handshake.
    handshake.confirmReady(ready.authConfirmation);
  } finally {
    socket.terminate();
  }
}

test("a machine's daemon and the client accept only each other", async () => {
  const info = await resolveDesktopManagedDaemonConnectInfo({
    controlPlaneClient: client,
    instanceId: "inst-harbor-api",
  });
  await openDaemon(info);
  // Puts "B" for a leading "A" and "A" for anything else, so the text is sure to differ. Frames
  // without the member pass unchanged.
  const changeFirstByte = (member: string) => (frame: Frame) => {
    const text = frame[member];
    return typeof text === "string" ? { ...frame, [member]: (text[0] === "A" ? "B" : "A") + text.slice(1) } : frame;
  };
  // The client now requests a grant for a challenge other than the daemon's, and the daemon turns
  // it down.
  await expect(openDaemon(info, changeFirstByte("challenge"))).rejects.toThrow("forbidden");
  await expect(openDaemon(info, changeFirstByte("grant"))).rejects.toThrow("forbidden");
  const invalid = { code: "invalid_confirmation" };
  // Here the daemon has accepted the client, and it is the client that refuses.
  await expect(openDaemon(info, changeFirstByte("authConfirmation"))).rejects.toMatchObject(invalid);
  await service.control.machines.fail({ kind: "wrong-identity" });
  await expect(openDaemon(info)).rejects.toMatchObject({ code: "identity_mismatch" });
});

test("a sleeping machine is woken and then connected", async () => {
  const instanceId = "inst-ledger-docs";
  const info = await resolveDesktopManagedDaemonConnectInfo({ controlPlaneClient: client, instanceId });
  // Without permission to wake, the request fails with the backend's own text instead of starting
  // the machine.
  await expect(info.recover({ requestId: "r1", allowWake: false })).rejects.toThrow("ledger-docs is asleep.");
  await info.recover({ requestId: "r2", allowWake: true });
  // The information from before the wake-up still serves, as the same machine runs again with the
  // same ids.
  await openDaemon(info);
});
