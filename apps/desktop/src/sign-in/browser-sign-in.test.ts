/*
 * Runs whole sign-ins against a local HTTP server that plays the control plane, while a function
 * that fetches the callback address stands in for the browser. Before each test the server opens,
 * and `answers` and `stored` are filled afresh; `signIn` then starts the flow, and the test
 * compares its outcome with the recorded requests, stored tokens, log lines and pages. These
 * records are shared by the whole module, so the tests must run one after another. The tests at
 * the end call the callback page and the refresh-token parser directly, without a sign-in.
 */
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type DesktopBrowserSignIn, signInWithDesktopBrowser } from "./browser-sign-in.ts";
import { renderOAuthCallbackPage } from "./callback-page.ts";
import { isInvalidRefreshTokenError, parseInvalidRefreshTokenResponseBody } from "./invalid-refresh-token.ts";

/** A control plane whose answers each test sets. */
const requests: { path: string; headers: IncomingHttpHeaders; body: Record<string, string> }[] = [];
/**
 * Keyed by the request's path. A path without an entry gets a 404, and an entry without a status a
 * 200.
 */
let answers: Record<string, { status?: number; body?: unknown; beforeAnswer?(): void }>;
const server = createServer(async (request, response) => {
  const path = request.url ?? "";
  // Recorded before the answer goes out, so code that runs after an answer finds that request at
  // the end of `requests`.
  requests.push({ path, headers: request.headers, body: JSON.parse(await text(request)) });
  const { status = 200, body, beforeAnswer } = answers[path] ?? { status: 404 };
  // Runs while the client still waits for its answer, which lets a test cancel in the middle of a
  // request.
  beforeAnswer?.();
  // A string goes out as it is, so that a test can send a body that isn't JSON.
  response.writeHead(status).end(typeof body === "string" ? body : JSON.stringify(body));
});

let baseUrl: string;
let stored: Map<string, string>;
const logs: unknown[][] = [];
beforeEach(async () => {
  // Port 0 lets the system choose a free port, so the base URL can be put together only once the
  // server listens.
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  // The spaces around the redirect address are there to be trimmed: the first test expects the
  // browser to open it without them.
  answers = {
    "/auth/signin/start": { body: { redirect: " https://id.example/login ", verifier: "verifier-secret" } },
    "/auth/signin/finish": { body: { token: "access-secret", refresh_token: "refresh-secret" } },
  };
  // A token of an earlier sign-in. A failed or canceled sign-in must leave it, a successful one
  // must replace or remove it.
  stored = new Map([["refresh", "earlier"]]);
  for (const level of ["info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...line) => void logs.push(line));
  }
});
afterEach(() => {
  server.close();
  // `close` waits for connections that are still in use; this ends them, so none reaches into the
  // next test.
  server.closeAllConnections();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  // Emptied in place, because the server's handler and the console spies keep pushing into these
  // same arrays.
  requests.length = 0;
  logs.length = 0;
});

/** Signs in. The browser returns with each of `queries` in turn; `pages` collects the responses that it gets. */
function signIn(queries: string[], change: Partial<DesktopBrowserSignIn> = {}) {
  // Both lists fill while the sign-in runs, so read them only after `outcome` has settled.
  const pages: string[] = [];
  const opened: string[] = [];
  const outcome = signInWithDesktopBrowser({
    baseUrl,
    // The visits end before this promise resolves, and only then does the sign-in wait for the
    // callback's outcome. The listener therefore has to keep a code that arrives early.
    openExternal: async (url) => {
      opened.push(url);
      for (const query of queries) {
        // The latest request is the sign-in's start, which carries the callback address. "?code=1"
        // keeps that address's path, while "/favicon.ico" replaces it.
        const callback = new URL(query, requests.at(-1)!.body.redirect_to);
        const page = await fetch(callback);
        pages.push(`${page.status} ${await page.text()}`);
      }
    },
    tokenStorageKey: "access",
    refreshTokenStorageKey: "refresh",
    storage: {
      async setItems(entries) {
        // Null removes a key. The sign-in passes it for the refresh token when the control plane
        // gives none.
        for (const [key, value] of Object.entries(entries))
          value === null ? stored.delete(key) : stored.set(key, value);
        return true;
      },
    },
    ...change,
  });
  return { outcome, opened, pages };
}

test("the browser's code becomes stored tokens, and no secret reaches the log", async () => {
  // Credentials, path and query must all drop out: the requests below still go to
  // "/auth/signin/start" and "/auth/signin/finish" at the server's root.
  const credentials = baseUrl.replace("//", "//user:password@");
  // The first visit must not end the sign-in, the second must succeed because a code outweighs an
  // error, and the third comes too late to change the outcome.
  const { outcome, opened, pages } = signIn(["/favicon.ico", "?code=one-time&error=ignored", "?error=late"], {
    baseUrl: `${credentials}/some/path?query=1`,
  });
  expect(await outcome).toEqual({ token: "access-secret", refreshToken: "refresh-secret" });
  expect(Object.fromEntries(stored)).toEqual({ access: "access-secret", refresh: "refresh-secret" });
  expect(opened).toEqual(["https://id.example/login"]);
  // The `s` flag lets the pattern run across the line breaks of the HTML.
  expect(pages).toEqual([
    "404 Not found.",
    expect.stringMatching(/^200 .*<h1>Signed in to Orvane<\/h1>/s),
    expect.stringMatching(/^400 /),
  ]);
  expect(requests.map(({ path, body }) => [path, body])).toEqual([
    [
      "/auth/signin/start",
      { provider: "google", redirect_to: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/auth/) },
    ],
    ["/auth/signin/finish", { code: "one-time", verifier: "verifier-secret" }],
  ]);
  expect(requests[0]!.headers).not.toHaveProperty("authorization");
  expect(logs.map(([event]) => event)).toEqual([
    "[desktop-auth] control_plane_request",
    "[desktop-auth] control_plane_response",
    "[desktop-auth] control_plane_request",
    "[desktop-auth] control_plane_response",
  ]);
  expect(JSON.stringify(logs)).not.toMatch(/secret|one-time|password/);
  // The local port is closed again.
  await expect(fetch(requests[0]!.body.redirect_to!)).rejects.toThrow();
});

// A browser names the kind of load in `sec-fetch-dest`, and only the visit as a document may
// count. The other two come first: had either settled the sign-in, it would have failed or sent
// the code "forged".
test("a website that calls the sign-in's local address can't end it", async () => {
  const openExternal = async () => {
    const callback = requests.at(-1)!.body.redirect_to;
    for (const [destination, query] of [
      ["image", "error=no"],
      ["iframe", "code=forged"],
      ["document", "code=one-time"],
    ]) {
      await fetch(`${callback}?${query}`, { headers: { "sec-fetch-dest": destination! } });
    }
  };
  await signIn([], { openExternal }).outcome;
  expect(requests.at(-1)!.body.code).toBe("one-time");
});

test("a sign-in without a refresh token forgets the earlier one", async () => {
  // Without the member `refresh_token` the sign-in stores null under "refresh", which deletes
  // "earlier".
  answers["/auth/signin/finish"] = { body: { token: "new" } };
  expect(await signIn(["?code=1"]).outcome).toEqual({ token: "new", refreshToken: null });
  expect([...stored]).toEqual([["access", "new"]]);
});

// The error is decoded and trimmed, so "%20denied%20" shows as "denied". An empty code counts as
// none, and without an error the page falls back to "missing code".
test.each([
  ["?error=%20denied%20", "(denied)"],
  ["?code=", "(missing code)"],
])("a sign-in fails, and its page says why, when the browser comes back with %s", async (query, detail) => {
  const { outcome, pages } = signIn([query]);
  await expect(outcome).rejects.toThrow("OAuth failed.");
  expect(pages[0]).toContain("Orvane sign-in didn’t finish");
  expect(pages[0]).toContain(detail);
});

const start = "/auth/signin/start";
const finish = "/auth/signin/finish";
// The blank verifier is trimmed to nothing and so counts as missing. An empty error body is
// replaced by the path in the message. In the 400 case the code "1" and the verifier are both
// secrets of the request, so each is left out of the quoted text.
test.each([
  [start, { body: { redirect: "https://id.example", verifier: " " } }, "Control plane sign-in failed to start."],
  [start, { status: 503, body: "" }, "Control plane error 503: /auth/signin/start"],
  [
    finish,
    { status: 400, body: "spent: 1, verifier-secret" },
    "Control plane error 400: spent: (left out), (left out)",
  ],
  [finish, { body: { refresh_token: "new" } }, "Control plane sign-in failed to complete."],
  [finish, { body: "access-secret" }, "The control plane's answer is not valid JSON."],
])("the sign-in fails if %s answers %j", async (path, answer, message) => {
  answers[path] = answer;
  const { outcome, opened } = signIn(["?code=1"]);
  await expect(outcome).rejects.toMatchObject({ message });
  // A failed start must not open the browser; a failed finish comes after it was opened once.
  expect(opened).toHaveLength(path === start ? 0 : 1);
  expect([...stored]).toEqual([["refresh", "earlier"]]);
});

test("a certificate that can't be trusted is explained", async () => {
  const cause = Object.assign(new Error("certificate has expired"), { code: "CERT_HAS_EXPIRED" });
  // Has the shape of a failure of Node's `fetch`: the certificate's code sits on the cause, not on
  // the error itself. No request reaches the server here.
  vi.stubGlobal("fetch", () => Promise.reject(new TypeError("fetch failed", { cause })));
  await expect(signIn([]).outcome).rejects.toThrow(/^The security certificate used to reach Orvane has expired/);
  expect(logs.at(-1)).toMatchObject([
    "[desktop-auth] control_plane_request_failed",
    { method: "POST", path: start, tlsCode: "CERT_HAS_EXPIRED" },
  ]);
});

const canceled = { name: "AbortError", message: "Desktop sign-in canceled." };
// Cancels at three points: before the start, while the browser is open, and while the finish
// request waits for its answer.
test("canceling ends a sign-in at any point and stores nothing", async () => {
  await expect(signIn([], { signal: AbortSignal.abort() }).outcome).rejects.toMatchObject(canceled);
  expect(requests).toEqual([]);

  const waiting = new AbortController();
  // The promise never settles, so the sign-in can end only if the signal interrupts the wait.
  const openExternal = () => {
    waiting.abort();
    return new Promise(() => {});
  };
  const { outcome } = signIn([], { signal: waiting.signal, openExternal });
  await expect(outcome).rejects.toMatchObject(canceled);

  const finishing = new AbortController();
  // The control plane still answers with a token after the cancellation, yet it must not be
  // stored.
  answers[finish] = { beforeAnswer: () => finishing.abort(), body: { token: "new" } };
  await expect(signIn(["?code=1"], { signal: finishing.signal }).outcome).rejects.toMatchObject(canceled);
  expect([...stored]).toEqual([["refresh", "earlier"]]);
});

test("the callback page escapes its texts", () => {
  // The typographic apostrophe stays as it is; only the straight one is escaped.
  const page = renderOAuthCallbackPage({ heading: "<b>didn’t", message: `"a" & 'b'` });
  expect(page).toContain("<title>&lt;b&gt;didn’t · Orvane</title>");
  expect(page).toContain("<h1>&lt;b&gt;didn’t</h1>");
  expect(page).toContain("<p>&quot;a&quot; &amp; &#39;b&#39;</p>");
});

// "null" and "[]" are valid JSON without an error member, while the bare word and the empty text
// don't parse. Undefined stands for no error: the parser returns null, and `error?.message` turns
// that into undefined.
test.each([
  ['{"error":" invalid_refresh_token ","message":" Signed out. "}', "Signed out."],
  ['{"error":"invalid_refresh_token","message":" "}', "The stored Orvane login is no longer valid."],
  ['{"error":"server_error"}', undefined],
  ["invalid_refresh_token", undefined],
  ["null", undefined],
  ["[]", undefined],
  ["", undefined],
])("tells whether a refresh response ends the session: %s", (body, message) => {
  const error = parseInvalidRefreshTokenResponseBody(body, { source: "control_plane", statusCode: 401 });
  expect(error?.message).toBe(message);
  expect(isInvalidRefreshTokenError(error)).toBe(message !== undefined);
});
