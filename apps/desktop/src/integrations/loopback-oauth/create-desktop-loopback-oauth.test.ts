import { type IncomingMessage, request } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createDesktopGoogleCloudOauth } from "../create-desktop-google-cloud-oauth.ts";

const STATE = "s".repeat(43);
const PAGE = new URL("https://accounts.google.com/o/oauth2/v2/auth");
PAGE.search = new URLSearchParams({
  response_type: "code",
  client_id: "orvane",
  redirect_uri: "https://service.example/google-cloud/oauth/callback",
  scope: "openid email https://www.googleapis.com/auth/cloud-platform",
  access_type: "offline",
  prompt: "consent",
  state: STATE,
  code_challenge: "c".repeat(43),
  code_challenge_method: "S256",
}).toString();

const authorizeBrowserLaunch = vi.fn();
const completeAuthorization = vi.fn();
const openExternalUrl = vi.fn();
let logs: unknown[][];

beforeEach(() => {
  // Approval means returning the same address, so the default service echoes what it gets. Tests
  // that need a refusal or a delay override this.
  authorizeBrowserLaunch.mockImplementation(async ({ authorizationUrl }) => ({ authorizationUrl }));
  completeAuthorization.mockResolvedValue({ state: "connected" });
  openExternalUrl.mockResolvedValue(undefined);
  logs = [];
  for (const level of ["info", "warn"] as const)
    vi.spyOn(console, level).mockImplementation((...line) => void logs.push(line));
});
afterEach(() => {
  // The three mocks are shared by all tests, so their calls and answers must not carry over. The
  // next line gives the console back.
  vi.resetAllMocks();
  vi.restoreAllMocks();
});

function open() {
  const oauth = createDesktopGoogleCloudOauth({
    authorizeBrowserLaunch,
    completeAuthorization,
    openExternalUrl,
  });
  const authorize = (flowId: string, authorizationUrl = PAGE.href) => {
    // The catch is attached at once, so a flow that fails before its test awaits the outcome
    // causes no unhandled rejection. A failure becomes its bare code, a success stays an object.
    const outcome = oauth.authorize({ attemptId: "attempt", authorizationUrl, flowId }).catch(({ code }) => code);
    return outcome;
  };
  return { ...oauth, authorize };
}

/** Begins a flow and waits until the browser is open. */
async function begin() {
  const oauth = open();
  const { flowId, redirectUri } = await oauth.prepare({});
  const outcome = oauth.authorize(flowId);
  // authorize() hands the state to awaitCallback before it calls openExternalUrl, so from here on
  // a callback can be accepted.
  await vi.waitFor(() => expect(openExternalUrl).toHaveBeenCalled());
  return { flowId, oauth, outcome, visit: (target: string, options?: object) => visit(redirectUri, target, options) };
}

/** Sends the target unchanged. Returns the status, the page's heading and the response. */
async function visit(
  redirectUri: string,
  target: string,
  options: object = {},
): Promise<[number, string, IncomingMessage]> {
  const { port } = new URL(redirectUri);
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    // The target goes out as written, since building a URL from it would tidy up the malformed
    // ones. Without a shared agent each request opens its own connection, so a later visit really
    // tests whether the port is still open.
    request({ host: "127.0.0.1", port, path: target, agent: false, ...options }, resolve)
      .once("error", reject)
      .end();
  });
  const [, heading = ""] = /<h1>(.*)<\/h1>/.exec(await text(response)) ?? [];
  return [response.statusCode!, heading, response];
}

const REJECTED = "This request was not accepted";

test("requests that aren't a valid callback leave the flow waiting for the browser", async () => {
  const { outcome, visit } = await begin();
  const good = `/oauth/callback?code=1&state=${STATE}`;
  // The rows follow the order of the checks in judgeLoopbackCallback. None of these verdicts has
  // an outcome, which is why one flow can take them all. In "/\[" the backslash counts as a slash,
  // so "[" starts a broken host name and parsing fails. An error of 257 characters is one over its
  // limit.
  const requests: [number, string, object?][] = [
    [414, `//evil.example${good}`],
    [414, `http://127.0.0.1${good}`],
    [414, `${good}&${"x".repeat(8_192)}`],
    [405, good, { method: "POST" }],
    [400, good, { headers: { host: "localhost" } }],
    [400, "/\\["],
    [404, good.replace("?", "/?")],
    [404, `${good}&scope=openid`],
    [400, "/oauth/callback?code=1"],
    [400, `${good}x`],
    [400, `${good}&state=${STATE}`],
    [400, good, { headers: { "sec-fetch-dest": "iframe" } }],
    [400, `/oauth/callback?state=${STATE}&error=${"e".repeat(257)}`],
  ];
  for (const [status, target, options] of requests) {
    const [answered, heading] = await visit(target, options);
    // The target stands on both sides only so that a failure names its row.
    expect([answered, heading, target]).toEqual([status, REJECTED, target]);
  }

  // The same flow still accepts the good callback after all those refusals.
  const [status, heading, { headers }] = await visit(good);
  expect([status, heading]).toEqual([200, "Google Cloud is connected"]);
  expect(headers).toMatchObject({ "content-security-policy": expect.stringContaining("frame-ancestors 'none'") });
  expect(headers).not.toHaveProperty("date");
  expect(await outcome).toEqual({ state: "connected" });
  const result = { kind: "code", code: "1", state: STATE };
  expect(completeAuthorization.mock.calls).toEqual([[{ attemptId: "attempt", result }]]);
  // The logs may hold neither the state, nor the listener's address, nor the attempt's id, which
  // JSON would show as "attempt" in quotes.
  expect(JSON.stringify(logs)).not.toMatch(/sss|127\.0\.0\.1|attempt"/);
  // authorize() closes the flow before it settles, so the port is already free.
  await expect(visit(good)).rejects.toThrow("ECONNREFUSED");
});

// The state is right in every row, so each callback ends the flow. "Access_denied" differs in case
// and becomes provider_error. A code must come with the state and nothing else: "code=1&error=x"
// makes three parameters and is malformed. The code of 4,097 characters is one over its limit, yet
// the whole target stays under 8,192, so the answer is 400 and not 414.
test.each([
  ["error=access_denied&error_description=No", { kind: "denied", reason: "access_denied", state: STATE }],
  ["error=Access_denied", { kind: "denied", reason: "provider_error", state: STATE }],
  ["", "callback_invalid"],
  ["code=1&error=x", "callback_invalid"],
  ["code=1&code=2", "callback_invalid"],
  ["code=1&error_description=x", "callback_invalid"],
  ["code=%20", "callback_invalid"],
  [`code=${"c".repeat(4_097)}`, "callback_invalid"],
])("a callback with %s ends the flow", async (query, expected) => {
  // Echoes the reason, so the outcome proves that the denial went through the service.
  completeAuthorization.mockImplementation(async ({ result }) => ({ state: "failed", failureCode: result.reason }));
  const { outcome, visit } = await begin();
  const isDenied = typeof expected === "object";
  const answer = await visit(`/oauth/callback?state=${STATE}&${query}`.replace(/&$/, ""));
  expect(answer.slice(0, 2)).toEqual(isDenied ? [200, "Google Cloud sign-in did not finish"] : [400, REJECTED]);
  expect(await outcome).toEqual(isDenied ? { state: "failed", failureCode: expected.reason } : expected);
  // A malformed callback ends the flow on this computer and is never passed on.
  expect(completeAuthorization.mock.calls).toEqual(isDenied ? [[{ attemptId: "attempt", result: expected }]] : []);
});

test("two quick clicks leave one flow", async () => {
  const oauth = open();
  // Both calls start while no flow exists, so each starts a listener. The one that finishes last
  // closes the other's flow.
  const flows = await Promise.all([oauth.prepare({}), oauth.prepare({})]);
  const outcomes = await Promise.all(flows.map(({ flowId }) => oauth.authorize(flowId, "https://elsewhere.example/")));
  // Either flow may be the survivor, hence the sorting. The survivor gets as far as the check of
  // the address, the other is no longer found.
  expect(outcomes.sort()).toEqual(["authorization_url_rejected", "flow_unavailable"]);
  // A refused address leaves the flow open, so its listener has to be closed here.
  await oauth.close();
});

test("opens a page only once, after the service has approved it", async () => {
  const approval = Promise.withResolvers<unknown>();
  authorizeBrowserLaunch.mockReturnValue(approval.promise);
  const oauth = open();
  const { flowId, redirectUri } = await oauth.prepare({});
  // The repeated parameter makes the page invalid, but doesn't claim the flow, so the next call
  // may still use it.
  expect(await oauth.authorize(flowId, `${PAGE.href}&prompt=consent`)).toBe("authorization_url_rejected");
  // Claims the flow before its first await, which is why the second call fails although the
  // approval is pending.
  const outcome = oauth.authorize(flowId);
  expect(await oauth.authorize(flowId)).toBe("flow_unavailable");
  // No state is expected until the approval arrives, so even a well-formed callback gets 503.
  expect((await visit(redirectUri, `/oauth/callback?code=1&state=${STATE}`))[0]).toBe(503);
  expect(openExternalUrl).not.toHaveBeenCalled();
  approval.resolve({ authorizationUrl: PAGE.href });
  await vi.waitFor(() => expect(openExternalUrl.mock.calls).toEqual([[PAGE.href]]));
  await oauth.close();
  expect(await outcome).toBe("canceled");
});

test("a flow can be canceled or replaced at any time, unless the service is connecting already", async () => {
  const waiting = await begin();
  expect(await waiting.oauth.cancel({ flowId: "other" })).toBe(false);
  const newer = await waiting.oauth.prepare({});
  expect(await waiting.outcome).toBe("superseded");

  const approval = Promise.withResolvers<unknown>();
  authorizeBrowserLaunch.mockReturnValueOnce(approval.promise);
  // Forgets the page that begin() opened, so the check below sees only the newer flow.
  openExternalUrl.mockClear();
  const early = waiting.oauth.authorize(newer.flowId);
  expect(await waiting.oauth.cancel(newer)).toBe(true);
  // The approval comes after the cancellation. authorize() looks for a failure once approved, and
  // so never opens the browser.
  approval.resolve({ authorizationUrl: PAGE.href });
  expect(await early).toBe("canceled");
  expect(openExternalUrl).not.toHaveBeenCalled();

  const completion = Promise.withResolvers<unknown>();
  completeAuthorization.mockReturnValue(completion.promise);
  // clearTimeout is faked along with setTimeout, because the real one can't clear a fake timer.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const late = await begin();
  await late.visit(`/oauth/callback?code=1&state=${STATE}`);
  // The timeout covers only the wait for the browser, so ten minutes spent by the service don't
  // end the flow.
  vi.advanceTimersByTime(10 * 60_000);
  expect((await late.visit("/"))[0]).toBe(410);
  // cancel() still finds the flow and returns true, but authorize() is already waiting for the
  // service and keeps its answer.
  expect(await late.oauth.cancel(late)).toBe(true);
  completion.resolve({ state: "connected" });
  expect(await late.outcome).toEqual({ state: "connected" });
});

test.each([
  [
    "the service refuses the page",
    () => authorizeBrowserLaunch.mockRejectedValue(new Error()),
    "authorization_url_rejected",
  ],
  [
    "the service approves another page",
    () => authorizeBrowserLaunch.mockResolvedValue({ authorizationUrl: "https://a.example/" }),
    "authorization_url_rejected",
  ],
  ["no browser opens", () => openExternalUrl.mockRejectedValue(new Error()), "browser_open_failed"],
])("the port is free again when %s", async (_case, prepare, code) => {
  // Runs after beforeEach and so replaces the default answer of one mock.
  prepare();
  const oauth = open();
  const { flowId, redirectUri } = await oauth.prepare({});
  expect(await oauth.authorize(flowId)).toBe(code);
  await expect(visit(redirectUri, "/")).rejects.toThrow("ECONNREFUSED");
});

// An outcome with an unknown key is refused as a whole, even if its state is "connected". A
// failure needs a code without spaces around it, so " late" doesn't pass.
test.each([
  [
    { state: "expired", failureCode: "late" },
    { state: "expired", failureCode: "late" },
  ],
  [{ state: "connected", account: "mira" }, "callback_invalid"],
  [{ state: "failed" }, "callback_invalid"],
  [{ state: "failed", failureCode: " late" }, "callback_invalid"],
  [null, "callback_invalid"],
])("accepts only a valid outcome from the service: %j", async (answer, expected) => {
  completeAuthorization.mockResolvedValue(answer);
  const { outcome, visit } = await begin();
  await visit(`/oauth/callback?code=1&state=${STATE}`);
  expect(await outcome).toEqual(expected);
});

test("a flow times out, before and after the browser opens", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const { oauth, outcome } = await begin();
  // open() sets no timeout, so the default of 10 * 60,000 = 600,000 ms applies.
  vi.advanceTimersByTime(10 * 60_000);
  expect(await outcome).toBe("callback_timeout");
  const { flowId, redirectUri } = await oauth.prepare({});
  // This flow was never authorized. Its time runs from the listener's start, so it expires all the
  // same and can't be found afterwards.
  vi.advanceTimersByTime(10 * 60_000);
  expect(await oauth.authorize(flowId)).toBe("flow_unavailable");
  await expect(visit(redirectUri, "/")).rejects.toThrow("ECONNREFUSED");
});
