/*
 * Starts real listeners on this computer and visits them with `fetch`, as a browser would.
 * `start()` supplies working options that a test can override, and returns the final outcome
 * together with a `visit` function that reports a page's status and heading. The tests cover which
 * requests end a sign-in, which leave it waiting, when the port is freed, and how a pasted address
 * takes the browser's place.
 */
import { Server } from "node:http";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  type McpOAuthCallbackListenerOptions,
  startMcpOAuthCallbackListener,
} from "./start-mcp-oauth-callback-listener.ts";

const STATE = "s".repeat(43);

async function start(change: Partial<McpOAuthCallbackListenerOptions> = {}) {
  const { callback, close, redirectUri } = await startMcpOAuthCallbackListener({
    callbackPath: "/callback/id",
    expectedState: STATE,
    signal: new AbortController().signal,
    timeoutMs: 60_000,
    ...change,
  });
  onTestFinished(close);
  // Turns a rejection into text such as "canceled: MCP authorization was canceled.", so both
  // endings can be compared as values.
  return {
    outcome: callback.catch(({ code, message }) => `${code}: ${message}`),
    redirectUri,
    async visit(path: string, options?: RequestInit) {
      // An absolute path replaces the callback's path, while "?code=1" keeps it and "" visits the
      // redirect address itself.
      const page = await fetch(new URL(path, redirectUri), options);
      return [page.status, /<h1>(.*)<\/h1>/.exec(await page.text())?.[1]];
    },
  };
}

test("ignores other requests until the first browser comes back with a code", async () => {
  const listen = vi.spyOn(Server.prototype, "listen");
  const { outcome, visit } = await start();
  // `listen` returns the server, so the spy's first result is the listener's own server. An error
  // on it after the start must not end the sign-in.
  listen.mock.results[0]!.value.emit("error", new Error("A connection can't be accepted."));
  listen.mockRestore();
  const good = `?code=1&state=${STATE}&iss=https://login.example`;
  expect(await visit("/favicon.ico")).toEqual([404, "Not found"]);
  expect(await visit(good, { method: "POST" })).toEqual([405, "Authentication failed"]);
  // Any website can send these requests, from a frame or an image.
  for (const destination of ["iframe", "image"]) {
    const headers = { "sec-fetch-dest": destination };
    // A wrong state or an oversized address would end the sign-in if it came from a page visit.
    // From a frame or an image, both must leave it waiting.
    for (const path of [good, "?state=wrong", `/${"x".repeat(8_192)}`])
      expect(await visit(path, { headers })).toEqual([404, "Not found"]);
  }
  expect(await visit(good)).toEqual([200, "Authentication successful"]);
  expect(await visit(good)).toEqual([409, "Authentication already completed"]);
  expect(await outcome).toEqual({ authorizationCode: "1", issuer: "https://login.example" });
});

// These endings are final, unlike a 404 or 405. In the third row the error wins although a code is
// present, and in the last an empty code counts as missing. The first path has 8,193 characters
// with its slash, one over the limit.
test.each([
  [`/${"x".repeat(8_192)}`, 414, "Authentication failed", "sdk_protocol_error: The OAuth callback was too large."],
  ["?code=1", 400, "Authentication failed", "state_mismatch: The OAuth callback state did not match."],
  [
    `?state=${STATE}&code=1&error=access_denied`,
    200,
    "Authentication was not completed",
    "provider_denied: The OAuth provider did not authorize this connection.",
  ],
  [
    `?state=${STATE}&code=`,
    400,
    "Authentication failed",
    "sdk_protocol_error: The OAuth callback did not include an authorization code.",
  ],
])("a callback with %.60s ends the sign-in", async (path, status, heading, failure) => {
  const { outcome, visit } = await start();
  expect(await visit(path)).toEqual([status, heading]);
  expect(await outcome).toBe(failure);
});

test("a cancel and the time limit free the port", async () => {
  const canceling = new AbortController();
  const canceled = await start({ signal: canceling.signal });
  canceling.abort();
  expect(await canceled.outcome).toBe("canceled: MCP authorization was canceled.");
  await expect(canceled.visit("")).rejects.toThrow("fetch failed");
  // This signal was aborted before the start, so no abort event will come, and the listener has to
  // check the signal itself.
  expect(await (await start({ signal: canceling.signal })).outcome).toContain("canceled");

  const late = await start({ timeoutMs: 1 });
  expect(await late.outcome).toBe("callback_timeout: Timed out waiting for the OAuth callback.");
  await expect(late.visit("")).rejects.toThrow("fetch failed");
});

test("a person may paste the callback's address, and is told what is wrong with it", async () => {
  const remarks: string[] = [];
  // One text for each check, in the order in which the checks run. The last is valid once its
  // outer spaces are trimmed.
  const texts = [
    (_redirectUri: string) => "x".repeat(8_193),
    () => "127.0.0.1",
    (redirectUri: string) => `${redirectUri.replace("127.0.0.1", "localhost")}?code=1&state=${STATE}`,
    (redirectUri: string) => `${redirectUri}?code=1&state=other`,
    (redirectUri: string) => `${redirectUri}?state=${STATE}`,
    (redirectUri: string) => ` ${redirectUri}?code=1&state=${STATE} `,
  ];
  const redirectUri = Promise.withResolvers<string>();
  // The first read begins before `start()` has returned, so it waits for the redirect address.
  // Null would mean that no more texts come.
  const readCallbackUrl = vi.fn(async () => texts.shift()?.(await redirectUri.promise) ?? null);
  const manualCallbackInput = { readCallbackUrl, reportRejectedCallbackUrl: (remark: string) => remarks.push(remark) };
  const listener = await start({ manualCallbackInput });
  redirectUri.resolve(listener.redirectUri);
  expect(await listener.outcome).toEqual({ authorizationCode: "1" });
  // Five remarks for six texts: the sixth completes the sign-in, and reading stops.
  expect(remarks).toEqual([
    "That address is too long.",
    expect.stringMatching(/^Paste the full address .* It starts with http:\/\/127\.0\.0\.1:\d+\/callback\/id\.$/),
    expect.stringContaining("isn't from this sign-in"),
    expect.stringContaining("is from a different sign-in attempt"),
    expect.stringContaining("is missing its sign-in code"),
  ]);
});
