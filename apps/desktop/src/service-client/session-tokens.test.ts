/*
 * Tests how session tokens are loaded, renewed and cleared, with a store in memory and a control
 * plane that is a table from refresh token to reply. The page shares that store and may sign out
 * or renew at any moment, so many cases change it in the middle of a renewal. A fixed, faked clock
 * decides which tokens are due. Tests compare the returned token, what is left in the store and
 * the refresh tokens that were spent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { InvalidRefreshTokenError } from "../sign-in/invalid-refresh-token.ts";
import type { RenewedSession } from "./control-plane-requests.ts";
import { createSessionTokens } from "./session-tokens.ts";
import { fakeAccessToken, fakeAuthStorage } from "./testing.ts";

/**
 * The ending comes from the namespace "a-b:1/" used in begin, with only letters and digits kept.
 * Both have to change together.
 */
const ACCESS = "__convexAuthJWT_ab1";
const REFRESH = "__convexAuthRefreshToken_ab1";
const NOW = 1_000_000_000_000;
const invalid = new InvalidRefreshTokenError("", {});
const offline = new Error("offline");

const warnings: unknown[] = [];
beforeEach(() => {
  vi.useFakeTimers({ now: NOW });
  // Keeps the second argument of a warning, the event's name, and leaves out the tag.
  vi.spyOn(console, "warn").mockImplementation((_tag, event) => void warnings.push(event));
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  warnings.length = 0;
});

/** A session in the store, and a control plane that knows what each refresh token gives. */
function begin(session: { access?: string; refresh?: string }, replies: Record<string, RenewedSession | Error> = {}) {
  const { storage, stored } = fakeAuthStorage();
  // Replaces both tokens: a member that isn't given is written as null, so an empty session means
  // signed out.
  const write = ({ access, refresh }: typeof session) =>
    storage.setItems({ [ACCESS]: access ?? null, [REFRESH]: refresh ?? null });
  void write(session);
  const refreshSession = vi.fn(async (refreshToken: string) => {
    // A refresh token without an entry counts as refused, so tests of a refusal need no replies.
    const reply = replies[refreshToken] ?? invalid;
    if (reply instanceof Error) throw reply;
    return reply;
  });
  const tokens = createSessionTokens({ refreshSession, storage });
  return {
    load: (refusedToken?: string) => tokens.load("a-b:1/", refusedToken),
    readForPage: tokens.readForPage,
    read: () => ({ access: stored.get(ACCESS), refresh: stored.get(REFRESH) }),
    refreshSession,
    storage,
    write,
  };
}

const expiring = (seconds: number) => fakeAccessToken("user|1", NOW + seconds * 1000);
const lasting = fakeAccessToken("user|1");
const renewed = { token: "new", refreshToken: "r2" };

// A token with 61 s left is used as it is, one with 59 s is renewed. If nobody answers, a token
// with 30 s left still serves, while an expired or missing one gives the error. A renewal that
// brings another user's token is dropped and the store stays as it was.
test.each([
  ["is good for 61 s", expiring(61), "r1", renewed, expiring(61)],
  ["is due in 59 s", expiring(59), "r1", renewed, "new"],
  ["has no expiry", lasting, "r1", renewed, lasting],
  ["expired, without a way to renew it", expiring(-5), undefined, renewed, expiring(-5)],
  ["is missing", undefined, "r1", renewed, "new"],
  ["is renewed with another user's", expiring(30), "r1", { token: fakeAccessToken("other|1") }, expiring(30)],
  ["and refresh token are missing", undefined, undefined, renewed, null],
  ["is due and nobody answers", expiring(30), "r1", offline, expiring(30)],
  ["expired and nobody answers", expiring(0), "r1", offline, offline],
  ["is missing and nobody answers", undefined, "r1", offline, offline],
])("loads the right token, if any, when the access token %s", async (_name, access, refresh, reply, result) => {
  const { load, read } = begin({ access, refresh }, { r1: reply });
  // A rejection becomes a value, so the table can name a token, null or the error itself as the
  // result.
  expect(await load().catch((error) => error)).toBe(result);
  expect(read()).toEqual(result === "new" ? { access: "new", refresh: "r2" } : { access, refresh });
});

test("only a refused refresh token ends the session", async () => {
  const { load, read } = begin({ access: expiring(30), refresh: "r1" });
  const loading = load();
  // The session isn't cleared at the moment of the refusal but after a wait, so the timers have to
  // run.
  await vi.runAllTimersAsync();
  expect(await loading).toBeNull();
  expect(read()).toEqual({});
  expect(warnings).toEqual(["control-plane-refresh-token-invalid-session-cleared"]);
});

test("with a clock that is ahead, a new token lasts until the service refuses it", async () => {
  // By this clock even the new token expired two hours ago, which must not lead to a renewal on
  // each load.
  const replies = { r1: { token: expiring(-7200), refreshToken: "r2" }, r2: renewed };
  const { load, refreshSession } = begin({ access: expiring(-9000), refresh: "r1" }, replies);
  expect([await load(), await load()]).toEqual([expiring(-7200), expiring(-7200)]);
  expect(refreshSession).toHaveBeenCalledOnce();
  // Only the service's refusal of this very token makes the client spend r2.
  expect(await load(expiring(-7200))).toBe("new");
});

test("a refresh token that isn't rotated stays", async () => {
  const { load, read } = begin({ access: expiring(5), refresh: "r1" }, { r1: { token: "new" } });
  expect(await load()).toBe("new");
  expect(read()).toEqual({ access: "new", refresh: "r1" });
});

test("operations that start together share one renewal, and a slow one doesn't reuse the spent token", async () => {
  const fresh = lasting;
  const { load, read, refreshSession, storage } = begin(
    { access: expiring(5), refresh: "r1" },
    { r1: { token: fresh, refreshToken: "r2" }, r2: { token: fresh, refreshToken: "r3" } },
  );
  // The first operation's read ends only when the others have replaced the token that it read.
  const getItem = storage.getItem;
  // Holds back the first operation until the other three are done.
  const othersDone = Promise.withResolvers<void>();
  let refreshReads = 0;
  storage.getItem = async (key) => {
    const value = await getItem(key);
    // The value was read before the wait, so the first operation goes on with "r1" after that
    // token has been spent.
    if (key === REFRESH && ++refreshReads === 1) await othersDone.promise;
    return value;
  };
  // Has to start before the others, since the first read of the refresh token is the one held
  // back.
  const late = load();
  expect(await Promise.all([load(), load(), load()])).toEqual([fresh, fresh, fresh]);
  expect(refreshSession.mock.calls).toEqual([["r1"]]);
  othersDone.resolve();
  expect(await late).toBe(fresh);
  // The late operation must notice that the store has changed and use r2; sending r1 again would
  // present a spent token.
  expect(refreshSession.mock.calls).toEqual([["r1"], ["r2"]]);
  expect(read()).toEqual({ access: fresh, refresh: "r3" });
});

test.each([
  ["signed out", {}, null, {}],
  ["renewed the session itself", { access: "page", refresh: "p1" }, "page", { access: "page", refresh: "p1" }],
])("a renewal leaves the store alone if the page has %s meanwhile", async (_name, session, result, after) => {
  const { load, read, refreshSession, write } = begin({ access: expiring(5), refresh: "r1" });
  // Writes while the renewal is under way, after the client has read r1 and before it gets the
  // answer.
  refreshSession.mockImplementationOnce(async () => {
    await write(session);
    return renewed;
  });
  // The renewed tokens are thrown away, and the caller gets what the page left: its token, or null
  // after signing out.
  expect(await load()).toBe(result);
  expect(read()).toEqual(after);
});

test("a refused refresh token doesn't end the session if the page stores new tokens just after", async () => {
  const { load, read, refreshSession, write } = begin({ access: expiring(5), refresh: "r1" });
  const loading = load();
  // After one second the refusal is known but the session still stands, which leaves the page time
  // to store its tokens.
  await vi.advanceTimersByTimeAsync(1_000);
  expect(refreshSession).toHaveBeenCalled();
  await write({ access: "page", refresh: "p1" });
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await loading).toBe("page");
  expect(read()).toEqual({ access: "page", refresh: "p1" });
  expect(warnings).toEqual(["control-plane-refresh-token-invalid-superseded"]);
});

test("a token that the service refuses is renewed, whatever this computer's clock says", async () => {
  const { load } = begin({ access: lasting, refresh: "r1" }, { r1: renewed });
  // The refused token isn't the stored one, so somebody has replaced it already and no renewal is
  // needed.
  expect(await load("another")).toBe(lasting);
  expect(await load(lasting)).toBe("new");
});

test("a renewal that hangs fails after 15 s, and its late answer still counts", async () => {
  const { load, read, readForPage, refreshSession } = begin({ access: expiring(5), refresh: "r1" });
  const answer = Promise.withResolvers<RenewedSession>();
  refreshSession.mockReturnValueOnce(answer.promise);
  const hanging = load().catch((error: Error) => error.message);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await hanging).toBe("Control plane refresh timed out after 15000ms.");

  // The first renewal is still open. A page's read may wait for it, but must end within 15 s with
  // the token that is stored.
  const readMeanwhile = readForPage(REFRESH);
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await readMeanwhile).toBe("r1");

  // The control plane has spent the refresh token for the first renewal, and takes its time.
  const next = load();
  const readByPage = readForPage(REFRESH);
  // Stays below the 15 s limit, so both operations are still waiting when the answer comes.
  await vi.advanceTimersByTimeAsync(10_000);
  answer.resolve(renewed);
  await vi.runAllTimersAsync();
  // The first renewal's late answer serves both, without r1 being spent a second time.
  expect([await next, await readByPage]).toEqual(["new", "r2"]);
  expect(read()).toEqual({ access: "new", refresh: "r2" });
});
