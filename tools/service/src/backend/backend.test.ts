/*
 * Runs the backend against the real `convex` client over local sockets, and checks live queries, a
 * retried mutation, token expiry, uploads and refusals. Each test gets a store, storage and
 * backend of its own. Clients are recorded as they are opened, so that they can be closed before
 * the servers are.
 */
import { ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { type AccessTokens, createAccessTokens } from "../access-tokens.ts";
import { createControlGrants } from "../machines/control-grants.ts";
import { createSampleModel } from "../model/sample-model.ts";
import { createStore, type Store } from "../model/store.ts";
import { createObjectStorage, type ObjectStorage } from "../storage/object-storage.ts";
import { type Backend, createBackend } from "./backend.ts";

let store: Store;
let tokens: AccessTokens;
let backend: Backend;
let storage: ObjectStorage;
let clients: ConvexClient[];

beforeEach(async () => {
  store = createStore(createSampleModel());
  tokens = createAccessTokens("key");
  storage = await createObjectStorage({ store, key: "key" });
  backend = await createBackend({
    storage,
    store,
    tokens,
    grants: createControlGrants(),
    askProvider: () => Promise.reject(new Error("There are no providers.")),
    // A function, because `backend` is assigned only after `createBackend` resolves; reading the
    // port right here would fail or give the previous test's port.
    address: () => `http://127.0.0.1:${backend.port}`,
  });
  clients = [];
});

afterEach(async () => {
  await Promise.all(clients.map((client) => client.close()));
  await Promise.all([backend.close(), storage.close()]);
});

function connect(fetchToken?: () => Promise<string | null>): ConvexClient {
  const client = new ConvexClient(`http://127.0.0.1:${backend.port}`, {
    logger: false,
    webSocketConstructor: WebSocket as unknown as typeof globalThis.WebSocket,
  });
  if (fetchToken) client.setAuth(fetchToken);
  clients.push(client);
  return client;
}

const signedIn = async () => tokens.issue("user_mira|session", 3_600_000);
const query = (name: string) => name as unknown as FunctionReference<"query">;
const mutation = (name: string) => name as unknown as FunctionReference<"mutation">;
const action = (name: string) => name as unknown as FunctionReference<"action">;

test("a live query follows what another client changes", async () => {
  const seen: unknown[] = [];
  connect(signedIn).onUpdate(query("userSettings:getForViewer"), {}, (value) => seen.push(value));
  await connect(signedIn).mutation(mutation("userSettings:setForViewer"), { usesCodex: true, usesClaudeCode: false });
  // Only the last value counts, as the subscription may first deliver the settings from before the
  // mutation.
  await vi.waitFor(() => expect(seen.at(-1)).toMatchObject({ usesCodex: true, usesClaudeCode: false }));
});

test("a client reads its own write, also when the connection broke before the answer", async () => {
  const client = connect(signedIn);
  // The function runs 100 ms after the call arrives, and the connection is dropped about 50 ms
  // after it is seen open, so the drop comes before the answer.
  backend.failFunction("workbench:send", { kind: "late", ms: 100 });
  const sent = client.mutation(mutation("workbench:send"), { threadId: "th_retry", text: "And the logs?" });
  await vi.waitFor(() => expect(client.connectionState().isWebSocketConnected).toBe(true));
  setTimeout(() => backend.dropConnections(), 50);
  await sent;
  const thread = await client.query(query("workbench:thread"), { threadId: "th_retry" });
  // The library sends the mutation once more after the reconnect; it must not run twice.
  const isSent = ({ text }: { text?: string }) => text === "And the logs?";
  expect(thread.entries.filter(isSent)).toHaveLength(1);
  const seenByVisitors = await connect().query(query("workbench:thread"), { threadId: "th_retry" });
  expect(seenByVisitors.entries.filter(isSent)).toHaveLength(0);
});

test("an expired token is refused, a fresh one admits the same client", async () => {
  // A lifetime of -1,000 ms puts the expiry in the past, so `verify` returns null for the first
  // token. Later calls fall back to `signedIn`.
  const fetchToken = vi.fn(signedIn).mockImplementationOnce(async () => tokens.issue("user_mira|session", -1_000));
  const viewer = await connect(fetchToken).query(query("hello:getViewer"), {});
  expect(viewer).toMatchObject({ userId: "user_mira", email: "mira@orvane.example" });
  expect(fetchToken.mock.calls.length).toBeGreaterThan(1);
});

test("a live query keeps the signed-in person's view when their token expires", async () => {
  let token = await signedIn();
  const seen: { viewer: unknown; machines: { alias: string }[] }[] = [];
  connect(async () => token).onUpdate(query("workbench:overview"), {}, (overview) => seen.push(overview));
  await vi.waitFor(() => expect(seen.at(-1)?.viewer).toBeTruthy());
  const before = seen.length;
  // Registered before the clock changes, so that real time returns even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  // Moves only `Date`, two hours ahead, while the first token lives for one hour. Timers stay
  // real, so the sockets and `waitFor` keep working.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 7_200_000 });
  // Issued under the moved clock, so it is valid if the client asks for a token again.
  token = await signedIn();
  store.change(({ machines }) => {
    machines[0]!.alias = "renamed";
  });
  await vi.waitFor(() => expect(seen.at(-1)?.machines[0]?.alias).toBe("renamed"));
  // Looks at every update since the clock moved: none may show the signed-out view, not even
  // briefly.
  expect(seen.slice(before).filter(({ viewer }) => !viewer)).toEqual([]);
});

test("an upload address takes one file, which can then be downloaded by its id", async () => {
  const client = connect(signedIn);
  const computer = { computerId: "c1", name: "Desk", platform: "linux", shell: "bash", appVersion: "1.0.0" };
  await client.mutation(mutation("computerAccess:registerForViewer"), computer);
  const request = { computerId: "c1", requestId: "r1" };
  const { uploadUrl } = await client.mutation(mutation("computerAccess:outputUploadUrlForViewer"), request);
  const { storageId } = await (await fetch(uploadUrl, { method: "POST", body: "the output" })).json();
  // The first upload used up the token, so this request is treated as a read of an unknown file.
  expect((await fetch(uploadUrl, { method: "POST", body: "again" })).status).toBe(404);
  const stored = await fetch(`http://127.0.0.1:${backend.port}/api/storage/${storageId}`);
  expect(await stored.text()).toBe("the output");
});

test("refusals reach the caller with message and data", async () => {
  const client = connect();
  await expect(client.query(query("hello:getViewer"), {})).rejects.toThrow("Not signed in.");
  // The name exists, but as a query, and the kind has to match as well.
  await expect(client.action(action("hello:getViewer"), {})).rejects.toThrow("Could not find public function");
  // Arguments are checked before the function runs, so this signed-out client gets the argument's
  // error instead of "Not signed in."
  await expect(client.query(query("hello:getViewer"), { more: 1 })).rejects.toThrow('Argument "more" is wrong.');
  await expect(client.query(query("workbench:thread"), {})).rejects.toThrow('Argument "threadId" is wrong.');
  // The name "*" makes the fault apply to the mutation below, too. It is thrown before the
  // function or the account is looked up.
  backend.failFunction("*", { kind: "error", message: "client_upgrade_required", data: "client_upgrade_required" });
  await expect(client.mutation(mutation("claudeTokens:clearForViewer"), {})).rejects.toMatchObject({
    message: expect.stringContaining("client_upgrade_required"),
    data: "client_upgrade_required",
  });
});
