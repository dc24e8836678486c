/*
 * Drives a whole ChatGPT sign-in against a real local callback listener, with the global `fetch`
 * mocked to play the token endpoint. `start` opens an attempt and reads the redirect URI and state
 * back from its authorize URL, and `visit` requests callback addresses with the real `fetch`. The
 * tests then compare the pages, the settled `completion`, the saved text and the recorded events.
 * Events and mocks are shared by the tests, so hooks reset them around each one.
 */
import { once } from "node:events";
import { Server } from "node:http";
import { type AddressInfo, createServer } from "node:net";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { CODEX_OAUTH_TOKEN_URL } from "./codex-oauth-params.ts";
import {
  type ChatGptBrowserSignInAttempt,
  type ChatGptBrowserSignInEvent,
  startChatGptBrowserSignIn,
} from "./start-chatgpt-browser-sign-in.ts";

/**
 * The spaces and the line break are deliberate: the first test expects this account ID to be saved
 * as "acc 1", and the access token below without its outer spaces.
 */
const claims = { "https://api.openai.com/auth": { chatgpt_account_id: " acc \n 1 " } };
/**
 * The claims are the middle one of three dot-separated parts, as in a JWT.
 */
const idToken = `e30.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.x`;
const TOKENS = { id_token: idToken, access_token: " access ", refresh_token: "refresh" };

/**
 * Taken before the stub is installed. Visits need the real `fetch` to reach the local listener,
 * while the code under test gets the mock.
 */
const browse = fetch;
/** Stands in for OpenAI. */
const exchange = vi.fn(async (_url: string, _options: RequestInit) => Response.json(TOKENS));
const saveCredential = vi.fn(async (_authJson: string) => {});
let events: ChatGptBrowserSignInEvent[];

beforeEach(() => {
  events = [];
  vi.stubGlobal("fetch", exchange);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetAllMocks();
  // Tests replace the answer with failures or with a request that hangs, so the default has to be
  // set again.
  exchange.mockImplementation(async () => Response.json(TOKENS));
});

/**
 * `change` is spread last, so a test can replace any default. Port 0 lets the system pick a free
 * port.
 */
async function start(change: Partial<Parameters<typeof startChatGptBrowserSignIn>[0]> = {}) {
  const attempt = await startChatGptBrowserSignIn({
    callbackPorts: [0],
    onEvent: (event) => events.push(event),
    saveCredential,
    ...change,
  });
  const query = new URL(attempt.authorizeUrl).searchParams;
  const state = query.get("state")!;
  return {
    attempt,
    query,
    state,
    /** Opens a path like a browser. Returns the page's status, heading and message. */
    async visit(path: string, headers: Record<string, string> = {}) {
      // A path such as "?code=1" keeps the callback path and sets only the query, while
      // "/favicon.ico" replaces the path as well.
      const page = await browse(new URL(path, query.get("redirect_uri")!), { headers });
      const [, heading, message] = /<h1>(.*)<\/h1>\s*<p>(.*)<\/p>/.exec(await page.text()) ?? [];
      return [page.status, heading, message];
    },
  };
}

/**
 * Turns the settled completion into a string: "saved", or the code of the error.
 */
const outcomeOf = ({ completion }: ChatGptBrowserSignInAttempt) =>
  completion.then(
    () => "saved",
    (error: { code: string }) => error.code,
  );

test("saves Codex's own sign-in file when the browser comes back", async () => {
  const listen = vi.spyOn(Server.prototype, "listen");
  const { attempt, query, state, visit } = await start();
  // `listen` returns the server itself, so the spy's first result is the attempt's own server.
  // `emit` throws if an "error" event has no listener, so the line also proves that one is still
  // attached.
  listen.mock.results[0]!.value.emit("error", new Error("A connection can't be accepted."));
  // Neither that error nor these visits end the attempt.
  const outOfDate = [400, "This sign-in link is out of date", "Return to Orvane and start ChatGPT sign-in again."];
  expect(await visit("/favicon.ico")).toEqual([404, "Page not found", expect.any(String)]);
  // Even with the right code and state, a request from an iframe gets the 404 page and doesn't use
  // up the attempt.
  expect(await visit(`?code=1&state=${state}`, { "sec-fetch-dest": "iframe" })).toEqual([
    404,
    "Page not found",
    expect.any(String),
  ]);
  expect(await visit("?code=1&state=other")).toEqual(outOfDate);
  expect(await visit(`?code=1&state=${state}x`)).toEqual(outOfDate);
  // An error without the state counts as a mismatch, so it can't end the sign-in as a refusal.
  expect(await visit("?error=access_denied")).toEqual(outOfDate);

  // The known suffix after the state is accepted, unlike the "x" above. The query is split at the
  // first "=" of each pair, so the second one stays part of the state.
  const page = await visit(`?code=one-time&state=${state}.onboarding_entrypoint=life_sciences`);
  expect(page).toEqual([200, "Signed in to ChatGPT", "You can close this tab and return to Orvane."]);
  await attempt.completion;

  const [url, { body, redirect }] = exchange.mock.calls[0]!;
  expect([url, redirect]).toEqual([CODEX_OAUTH_TOKEN_URL, "manual"]);
  const form = new URLSearchParams(body as string);
  expect(form.get("redirect_uri")).toBe(query.get("redirect_uri"));
  const [[authJson]] = saveCredential.mock.calls as [[string]];
  // Matches the raw text, because parsing would lose the order of the keys and the indentation.
  expect(authJson).toMatch(
    /^\{\n {2}"auth_mode": "chatgpt",\n {2}"OPENAI_API_KEY": null,\n {2}"tokens": \{\n {4}"id_token"/,
  );
  expect(JSON.parse(authJson).tokens).toEqual({ ...TOKENS, access_token: "access", account_id: "acc 1" });

  // The three mismatches are the two wrong states and the error without a state. The two 404
  // visits emit nothing.
  expect(events.map(({ stage }) => stage)).toEqual([
    "listening",
    ...Array(3).fill("callback_state_mismatch"),
    "callback_received",
    "token_exchange_finished",
    "saved",
  ]);
  for (const secret of [state, "one-time", form.get("code_verifier")!, "refresh"]) {
    expect(JSON.stringify(events)).not.toContain(secret);
  }
  // The listener is closed once the sign-in is complete, so nothing answers at its address.
  await expect(visit("/")).rejects.toThrow("fetch failed");
});

// Each row holds a name, the callback's query, the token endpoint's answer and the expected code.
// The answer is null in the first two rows because those sign-ins end before a token request.
test.each<[string, string, (() => Promise<Response>) | null, string]>([
  ["a refusal", "error=access_denied", null, "authorization_denied"],
  ["a callback without a code", "code=", null, "callback_missing_code"],
  ["a failed token request", "code=1", () => Promise.reject(new TypeError("fetch failed")), "token_exchange_failed"],
  [
    "a redirected token request",
    "code=1",
    async () => Response.redirect("https://evil.example"),
    "token_exchange_failed",
  ],
  [
    "a response without a refresh token",
    "code=1",
    async () => Response.json({ ...TOKENS, refresh_token: " " }),
    "token_response_invalid",
  ],
  [
    "a response with an invalid ID token",
    "code=1",
    async () => Response.json({ ...TOKENS, id_token: "a.b" }),
    "token_response_invalid",
  ],
  ["a response that isn't JSON", "code=1", async () => new Response("<html>"), "token_response_invalid"],
])("the browser shows that the sign-in didn’t finish after %s", async (_case, query, answer, code) => {
  if (answer) exchange.mockImplementation(answer);
  const { attempt, state, visit } = await start();
  const outcome = outcomeOf(attempt);
  expect(await visit(`?${query}&state=${state}`)).toEqual([
    200,
    "ChatGPT sign-in didn’t finish",
    expect.stringMatching(/Try again\.$/),
  ]);
  expect(await outcome).toBe(code);
  expect(saveCredential).not.toHaveBeenCalled();
});

test("a sign-in can be canceled until it is saved, and times out", async () => {
  const late = await start({ timeoutMs: 1 });
  expect(await outcomeOf(late.attempt)).toBe("timed_out");

  const canceling = new AbortController();
  const waiting = await start({ signal: canceling.signal });
  canceling.abort();
  expect(await outcomeOf(waiting.attempt)).toBe("canceled");
  // With a signal that is aborted already, `start` itself rejects, so there is no attempt to
  // close.
  await expect(start({ signal: canceling.signal })).rejects.toMatchObject({ code: "canceled" });

  // This token request ends only through its signal, which keeps the exchange open until `close`
  // aborts it.
  exchange.mockImplementation(
    (_url, { signal }) =>
      new Promise((_resolve, reject) => signal!.addEventListener("abort", () => reject(signal!.reason))),
  );
  const exchanging = await start();
  const page = exchanging.visit(`?code=1&state=${exchanging.state}`);
  // Once the token request has begun, the first visit has claimed the attempt, so the next one
  // must get 409.
  await vi.waitFor(() => expect(exchange).toHaveBeenCalled());
  expect(await exchanging.visit(`?code=2&state=${exchanging.state}`)).toEqual([
    409,
    "ChatGPT sign-in is already finishing",
    expect.any(String),
  ]);
  const outcome = outcomeOf(exchanging.attempt);
  await exchanging.attempt.close();
  expect(await outcome).toBe("canceled");
  expect(await page).toEqual([200, "ChatGPT sign-in didn’t finish", "ChatGPT sign-in was canceled."]);
});

test("saving a sign-in isn't interrupted by closing the tab or by canceling", async () => {
  const saving = Promise.withResolvers<void>();
  saveCredential.mockReturnValue(saving.promise);
  const { attempt, query, state } = await start();
  const tab = new AbortController();
  const url = `${query.get("redirect_uri")}?code=1&state=${state}`;
  browse(url, { signal: tab.signal }).catch(() => {});
  // Both the tab and the attempt are closed only after saving has begun. The save is then made to
  // fail, so the code "credential_save_failed" shows that its result counts, and not the
  // cancellation.
  await vi.waitFor(() => expect(saveCredential).toHaveBeenCalled());
  tab.abort();
  const closed = attempt.close();
  saving.reject(new Error("disk full"));
  expect(await outcomeOf(attempt)).toBe("credential_save_failed");
  await closed;
});

test("tries the next port if one is taken, then asks for one to be freed, and fails if that doesn't help", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  // With the default handover, which does nothing, both rounds over the taken port fail.
  await expect(start({ callbackPorts: [port, port] })).rejects.toMatchObject({ code: "callback_port_unavailable" });
  const { attempt } = await start({ callbackPorts: [port, 0] });
  await attempt.close();

  const { query, attempt: next } = await start({
    callbackPorts: [port],
    // `listen` can succeed only after the other server has closed, and it has to be awaited here,
    // because the search looks for a listener as soon as this function returns.
    async handOverLocalPort(asked, listen) {
      expect(asked).toBe(port);
      other.close();
      await once(other, "close");
      await listen();
    },
  });
  expect(query.get("redirect_uri")).toContain(`:${port}/`);
  await next.close();
});
