/*
 * Exercises the control-plane client against a fake backend and a fake auth storage. A test
 * changes the stored tokens or the accounts record, runs an operation so that the client notices,
 * and then checks which connections exist and in what order they were used. The backend's fakes
 * record that order in events, and the tests push values, errors and failures through them by
 * hand. Console output is collected in logs, which the tests share and which is emptied after each
 * one.
 */
import { inspect } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDesktopControlPlaneClient } from "./control-plane-client.ts";
import { fakeAccessToken, fakeAuthStorage, fakeBackend } from "./testing.ts";

const PORTS = "glimmetDaemonPorts:listForInstance";
const VIEWER = "hello:getViewer";
const logs: unknown[][] = [];
// Captures both log levels without the leading tag, so each entry starts with the event's name.
beforeEach(() => {
  for (const level of ["info", "warn"] as const) {
    vi.spyOn(console, level).mockImplementation((_tag, ...line) => void logs.push(line));
  }
});
// Runs after failed tests too, so fake timers and mocks don't leak into the next test.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  logs.length = 0;
});

function begin(answers?: Parameters<typeof fakeBackend>[0]) {
  const backend = fakeBackend(answers);
  const { storage, stored } = fakeAuthStorage({ __convexAuthJWT_httpbasetest: fakeAccessToken("anna|1") });
  const env = { VITE_CONVEX_URL: " http://base.test/ ", CONVEX_SITE_URL: "http://api.test" };
  const client = createDesktopControlPlaneClient({ connect: backend.connect, desktopAuthStorage: storage, env });
  // Text is stored as it is, so that a test can store a record that isn't JSON.
  const switchAccount = (record: unknown) =>
    stored.set("__orvaneAuthAccounts_httpbasetest", typeof record === "string" ? record : JSON.stringify(record));
  return { ...backend, client, storage, stored, switchAccount };
}

test("live values follow the account: the new connection takes over without waiting for the old one to close", async () => {
  const { client, connections, events, stored, switchAccount } = begin();
  const onUpdate = vi.fn();
  const onError = vi.fn();
  const states = vi.fn();
  const ports = await client.subscribeInstancePorts({ instanceId: " i1 ", onUpdate, onError });
  const { close } = connections[0]!;
  // Still runs the real close of the fake, but never settles. A client that waited for it before
  // going on would hang this test.
  connections[0]!.close = () => close().then(() => new Promise(() => {}));
  const state = await client.subscribeToConnectionState({ onUpdate: states });
  const [anna] = connections;
  // A null answer reaches the subscriber as an empty list.
  anna!.queries[0]!.send(null);
  expect(ports.getCurrentValue()).toEqual([]);
  anna!.queries[0]!.send(["anna's"]);

  // Bert's token must be stored before the record selects him. The spaces in " b " show that the
  // namespace is trimmed.
  stored.set("__convexAuthJWT_b", fakeAccessToken("bert|1"));
  switchAccount({ version: 1, activeNamespace: " b " });
  // Leaves only the events of the switch itself for the comparison below.
  events.length = 0;
  // The switch takes effect when an operation runs, not when the storage changes.
  await client.fetchViewerIdentity();
  // The old subscription ends before its replacement starts, and the operation that set off the
  // switch is sent on the new connection.
  expect(events).toEqual([`1: end ${PORTS}`, `2: watch ${PORTS}`, "1: end state", "1: close", `2: query ${VIEWER}`]);
  const [, bert] = connections;
  expect(bert!.queries[0]!.args).toEqual({ instanceId: " i1 " });
  expect(state.getCurrentValue()).toEqual({ connectionCount: 2 });

  // What still arrives from the old connection must be ignored, or Anna's data would show up under
  // Bert's account.
  anna!.queries[0]!.send(["late"]);
  anna!.queries[0]!.fail(new Error("late"));
  anna!.stateListeners[0]!(anna!.readState());
  // Until the new connection delivers a value, the handle keeps the last one it had.
  expect(ports.getCurrentValue()).toEqual(["anna's"]);
  bert!.queries[0]!.send(["bert's"]);
  bert!.queries[0]!.fail(new Error("gone"));
  expect(onUpdate.mock.calls).toEqual([[[]], [["anna's"]], [["bert's"]]]);
  expect(onError.mock.calls).toEqual([[new Error("gone")]]);
  // Neither the switch nor the late change on the old connection is reported as a change of state.
  expect(states).not.toHaveBeenCalled();
});

test("a new connection restores live values after the backend has given up on the old one", async () => {
  vi.useFakeTimers();
  const { client, connections, events } = begin();
  const onUpdate = vi.fn();
  await client.subscribeInstancePorts({ instanceId: "i1", onUpdate });
  events.length = 0;
  // Stands for the realtime client's listener throwing, which the real socket class reports
  // through onFailed.
  connections[0]!.options.onFailed(new Error("Protocol violation"));
  await vi.advanceTimersByTimeAsync(1_000);
  // No operation runs here: the client reconnects from its own timer, and moves the subscription
  // before it closes the old connection.
  expect(events).toEqual([`1: end ${PORTS}`, `2: watch ${PORTS}`, "1: close"]);
  connections[1]!.queries[0]!.send(["back"]);
  expect(onUpdate).toHaveBeenCalledWith(["back"]);

  // The next attempt waits longer, and a closed client makes none.
  connections[1]!.options.onFailed(new Error("Protocol violation"));
  // One second was enough for the first attempt but isn't for the second, so there are still two
  // connections.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(connections).toHaveLength(2);
  await client.close();
  // Runs any timer that is left; an attempt that close had failed to cancel would add a third
  // connection.
  await vi.runAllTimersAsync();
  expect(connections).toHaveLength(2);
});

test("a listener that throws harms neither the connection nor the current value", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const { client, connections } = begin();
  // Serves as both onUpdate and onError, so both paths meet a listener that throws.
  const onUpdate = () => {
    throw new Error("careless");
  };
  const ports = await client.subscribeInstancePorts({ instanceId: "i1", onUpdate, onError: onUpdate });
  const [query] = connections[0]!.queries;
  expect(() => query!.send(["one"])).not.toThrow();
  expect(() => query!.fail(new Error("gone"))).not.toThrow();
  // The value is kept although the listener failed on it, so reading it doesn't depend on the
  // listener.
  expect(ports.getCurrentValue()).toEqual(["one"]);
  // Once for the value and once for the error: the failures are logged, not swallowed.
  expect(error).toHaveBeenCalledTimes(2);
});

test("ended subscriptions stay ended, and the client works again after a close", async () => {
  const { client, connections, events } = begin();
  // No connection is made until something needs one.
  expect(client.getConnectionState()).toBeNull();
  const onUpdate = vi.fn();
  const ports = await client.subscribeInstancePorts({ instanceId: "i1", onUpdate });
  await client.subscribeComputerRequests({ computerId: "c1", onUpdate });
  connections[0]!.queries[0]!.send(["one"]);
  ports.unsubscribe();
  // Ending a subscription twice must do no harm.
  ports.unsubscribe();
  await client.close();
  // Covers both ways to end: the first query was unsubscribed, the second was ended by closing the
  // client.
  for (const query of connections[0]!.queries) query.send(["late"]);
  expect(onUpdate.mock.calls).toEqual([[["one"]]]);
  expect(ports.getCurrentValue()).toEqual(["one"]);
  expect(client.getConnectionState()).toBeNull();

  events.length = 0;
  await client.fetchViewerIdentity();
  // The new connection gets the query and no watch, so close has dropped the subscriptions for
  // good.
  expect(events).toEqual([`2: query ${VIEWER}`]);
});

test.each([
  [{ jobId: " " }, "Desktop init progress subscription requires a job id."],
  [{ projectFingerprint: "" }, "Desktop init progress subscription requires a project fingerprint."],
  [{ projectId: "" }, "Desktop init progress subscription requires a project id."],
])("init progress needs its ids: %j", async (change, message) => {
  const { client, connections } = begin();
  const request = { jobId: " j ", projectFingerprint: "f", projectId: "p", onUpdate: vi.fn() };
  await expect(client.subscribeDesktopInitJobProgress({ ...request, ...change })).rejects.toThrow(message);
  // The ids are checked before the client connects, so a refused request leaves no connection
  // behind.
  expect(connections).toEqual([]);
  await client.subscribeDesktopInitJobProgress(request);
  expect(connections[0]!.queries[0]!.args).toEqual({ jobId: "j", projectFingerprint: "f", projectId: "p" });
});

test("a connection lasts as long as its session", async () => {
  const { client, connections, stored } = begin();
  const use = async (subject: string) => {
    // The expiry moves on by an hour per connection made so far, which gives the second call a
    // renewed token for the same subject.
    stored.set("__convexAuthJWT_httpbasetest", fakeAccessToken(subject, Date.now() + 3_600_000 * connections.length));
    await client.fetchViewerIdentity();
    return connections.length;
  };
  // A renewed token for "anna|1" keeps the connection, but "anna|2" gets a new one although the
  // user is the same: the part after the bar counts too.
  expect([await use("anna|1"), await use("anna|1"), await use("anna|2")]).toEqual([1, 1, 2]);
  // Reported twice on purpose: the log below must have one line, and the next call must make one
  // new connection, not two.
  connections[1]!.options.onAuthLost();
  connections[1]!.options.onAuthLost();
  expect([await use("anna|2"), await use("anna|2")]).toEqual([3, 3]);
  expect(logs.filter(([event]) => event === "control-plane-client-auth-lost")).toHaveLength(1);

  // With no token left, an operation fails, while asking for the token gives null. Neither opens a
  // connection.
  stored.clear();
  await expect(client.fetchViewerIdentity()).rejects.toThrow("Desktop control plane auth is missing.");
  expect(await client.loadControlPlaneToken()).toBeNull();
  expect(connections).toHaveLength(3);
});

test("an operation that was held up does not bring the former account back", async () => {
  const { client, connections, storage, stored, switchAccount } = begin();
  stored.set("__convexAuthJWT_b", fakeAccessToken("bert|1"));
  const { getItem } = storage;
  const reading = Promise.withResolvers<void>();
  const held = Promise.withResolvers<void>();
  // Holds back Anna's token after it has been read, so the slow operation carries on later with a
  // value that is out of date by then.
  storage.getItem = async (key) => {
    const value = await getItem(key);
    if (key === "__convexAuthJWT_httpbasetest") {
      reading.resolve();
      await held.promise;
    }
    return value;
  };
  const slow = client.fetchViewerIdentity();
  // Makes sure that the slow operation has read the old token before the account changes;
  // otherwise the test could pass without the race.
  await reading.promise;
  switchAccount({ version: 1, activeNamespace: "b" });
  await client.fetchViewerIdentity();
  held.resolve();
  await slow;
  // The only connection was made for Bert, and it still loads his token after the slow operation
  // has finished with Anna's.
  expect(await connections[0]!.options.loadToken(null)).toBe(stored.get("__convexAuthJWT_b"));
  expect(connections).toHaveLength(1);
});

// A record that is unreadable, of another version or without a namespace falls back to the default
// user. A valid record whose token is damaged or missing gives null instead, so one account is
// never taken for another.
test.each([
  ["no JSON", "anna"],
  [{ version: 2, activeNamespace: "b" }, "anna"],
  [{ version: 1, activeNamespace: " " }, "anna"],
  [{ version: 1, activeNamespace: "b" }, "bert"],
  [{ version: 1, activeNamespace: "damaged" }, null],
  [{ version: 1, activeNamespace: "nobody" }, null],
])("reads the stored user that the accounts record selects: %j", async (record, userId) => {
  const { client, connections, stored, switchAccount } = begin();
  stored.set("__convexAuthJWT_b", fakeAccessToken("bert"));
  // Has the three parts of a JWT, but they don't decode to its contents.
  stored.set("__convexAuthJWT_damaged", "a.b.c");
  switchAccount(record);
  expect(await client.readStoredViewerUserId()).toBe(userId);
  expect(connections).toEqual([]);
});

test("a call that gets no answer fails after 15 s", async () => {
  vi.useFakeTimers();
  const { client } = begin({ [VIEWER]: () => new Promise(() => {}) });
  // The handler is attached before the clock moves, so the rejection is never unhandled.
  const outcome = client.fetchViewerIdentity().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await outcome).toBe("Convex request timed out after 15000ms while calling hello:getViewer.");
  // The time limit leaves no timer behind.
  expect(vi.getTimerCount()).toBe(0);
});

/**
 * Imitates how the realtime client wraps a service error. The last line isn't part of the
 * service's message: the pattern that unwraps it stops at the line break.
 */
const wrap = (text: string) => new Error(`[CONVEX M(x:y)] ${text}\n  Called by client`);
// The first four cases carry the upgrade notice plainly, wrapped, behind a request id, and in
// data. The last two quote the key: one after "Value:", where the message is cut, and one in the
// middle of a sentence, where it is found because it is among the arguments. The key has exactly
// 20 characters, the shortest text that counts as a secret.
test.each([
  [new Error("client_upgrade_required"), "UpgradeRequiredError"],
  [wrap("client_upgrade_required:Please update."), "UpgradeRequiredError"],
  [wrap("[Request ID: 1f] Server Error\nUncaught Error: client_upgrade_required"), "UpgradeRequiredError"],
  [Object.assign(wrap("Server Error"), { data: { error: "client_upgrade_required" } }), "UpgradeRequiredError"],
  [wrap('Value does not match validator.\nPath: .token\nValue: "sk-secret-0123456789"\nValidator: v.null()'), "Error"],
  [wrap("[Request ID: 1f] Server Error\nUncaught Error: Nobody knows sk-secret-0123456789."), "Error"],
])("the error and the log of a failed call don't contain its secrets: %s", async (failure, name) => {
  const { client } = begin({
    "claudeTokens:setForViewer": () => {
      throw failure;
    },
  });
  const error = await client.storeClaudeAnthropicApiKey("sk-secret-0123456789").catch((error: unknown) => error);
  expect(error).toMatchObject({ name });
  const fields = { functionName: "claudeTokens:setForViewer", kind: "mutation", requestId: expect.any(String) };
  // The list must match in full, so a call that fails logs its start and its error and nothing
  // else.
  expect(logs).toEqual([
    ["control-plane-viewer-function", { ...fields, status: "start" }],
    ["control-plane-viewer-function", { ...fields, status: "error", error: expect.any(String) }],
  ]);
  // Checks the error, too: Electron logs every error that a page gets.
  expect(inspect([logs, error])).not.toContain("secret");
});
