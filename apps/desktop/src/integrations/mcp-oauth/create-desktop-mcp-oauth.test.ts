/*
 * Runs the sign-in coordinator against a mocked service and a simulated browser step. The service
 * mocks are shared by the tests, while `open()` builds a new coordinator whose `authorize` step
 * records a page and then waits. A test starts a sign-in, waits for its page to be recorded, then
 * finishes or cancels it and compares the outcome, which is a receipt or an error's code or
 * message.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { McpOAuthAuthorizeOptions, McpOAuthReceipt } from "./authorize-mcp-oauth.ts";
import { createDesktopMcpOauth } from "./create-desktop-mcp-oauth.ts";
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";

const REQUEST = { agent: "codex", connectionId: "tickets" };
const RECEIPT = { agent: "codex" } as McpOAuthReceipt;

let attempts: number;
const service = {
  startMcpAuthorization: vi.fn(),
  completeMcpAuthorization: vi.fn(),
  cancelMcpAuthorization: vi.fn(),
};
/**
 * The spaces around the binding id test trimming, since `attempt(1)` expects plain "binding". The
 * counter goes up before use, so a test's first answer carries "attempt-1".
 */
const describeStart = () => ({
  bindingId: " binding ",
  attemptNonce: `attempt-${++attempts}`,
  serverName: "Tickets",
  serverUrl: "https://tickets.example",
  attemptExpiresAt: Date.now() + 60_000,
  profileVersion: "codex-1",
});
const attempt = (number: number) => ({ bindingId: "binding", attemptNonce: `attempt-${number}` });

beforeEach(() => {
  attempts = 0;
  service.startMcpAuthorization.mockImplementation(async () => describeStart());
});
// Also drops the rejections that a test has set, which is why the start answer is set up again
// before the next one.
afterEach(() => void vi.resetAllMocks());

/** Sign-ins that wait in the browser until the test ends them. */
function open() {
  const pages: { finish(): void; options: McpOAuthAuthorizeOptions }[] = [];
  const lateCancels: boolean[] = [];
  const oauth = createDesktopMcpOauth({
    controlPlaneClient: service,
    openExternalUrl: async () => {},
    async authorize(options) {
      const { promise, resolve, reject } = Promise.withResolvers<void>();
      pages.push({ finish: resolve, options });
      // Does nothing once `finish` has resolved the promise, because a promise settles only once.
      options.signal.addEventListener("abort", () => reject(new McpOAuthCompanionError("canceled")));
      await promise;
      await options.uploadGrant({ accessToken: "secret" } as never);
      // Runs after the upload has returned, when the coordinator has already forgotten the
      // attempt, so false is expected here.
      lateCancels.push(await oauth.cancel(REQUEST));
      return RECEIPT;
    },
  });
  // Turns a failure into a plain value: the code if the error has one, otherwise its message.
  // Outcomes can then be awaited late without an unhandled rejection.
  const authorize = (request: object = REQUEST) =>
    oauth.authorize(request).catch((error: Error & { code?: string }) => error.code ?? error.message);
  return { authorize, cancel: oauth.cancel, lateCancels, pages };
}

test("sends the grant to the service, and from then on the sign-in can't be canceled", async () => {
  const { authorize, lateCancels, pages } = open();
  const outcome = authorize();
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  pages[0]!.finish();
  expect(await outcome).toBe(RECEIPT);
  expect(service.completeMcpAuthorization).toHaveBeenCalledWith({ ...attempt(1), grant: { accessToken: "secret" } });
  expect(lateCancels).toEqual([false]);
  expect(service.cancelMcpAuthorization).not.toHaveBeenCalled();
});

test("only the last of several quick clicks opens a page", async () => {
  const { authorize, cancel, pages } = open();
  // The three calls overlap. The first has already asked the service and gets "attempt-1", which
  // the second withdraws. The second is itself aborted before it asks, so the third gets
  // "attempt-2". The spaces in " tickets " must not make a different key.
  const outcomes = [authorize(), authorize({ ...REQUEST, connectionId: " tickets " }), authorize()];
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  expect(await Promise.all(outcomes.slice(0, 2))).toEqual(["canceled", "canceled"]);
  expect(pages[0]!.options.signal.aborted).toBe(false);

  // Another agent has its own key, so the open page stays. This sign-in fails because the mocked
  // profile "codex-1" doesn't start with "claude-", and its attempt isn't withdrawn, since its
  // answer was refused before its ids were passed on.
  const otherAgent = authorize({ ...REQUEST, agent: "claude" });
  expect(await otherAgent).toBe("The MCP authorization profile is invalid.");
  expect(await cancel(REQUEST)).toBe(true);
  expect(await outcomes[2]).toBe("canceled");
  expect(await cancel(REQUEST)).toBe(false);
  const withdrawn = service.cancelMcpAuthorization.mock.calls.map(([{ attemptNonce }]) => attemptNonce);
  expect(withdrawn).toEqual(["attempt-1", "attempt-2"]);
});

test("cancels a failed sign-in in the service once, even if that fails, too", async () => {
  const { authorize, pages } = open();
  const outcome = authorize();
  await vi.waitFor(() => expect(pages).toHaveLength(1));
  service.completeMcpAuthorization.mockRejectedValue(new McpOAuthCompanionError("upload_failed"));
  service.cancelMcpAuthorization.mockRejectedValue(new Error("offline"));
  pages[0]!.finish();
  expect(await outcome).toBe("upload_failed");
  // One call, although it was rejected: the "offline" error is swallowed, and the caller sees the
  // upload's failure.
  expect(service.cancelMcpAuthorization.mock.calls).toEqual([[attempt(1)]]);
});

// The first three rows fail on the request, before the service is asked; 257 characters is one
// over the limit. The others fail on the answer, so there is no accepted attempt to cancel.
// `Number.MAX_VALUE` lies in the future but isn't a safe integer.
test.each([
  [{ agent: "Codex" }, {}, "MCP authorization agent must be Codex or Claude."],
  [{ connectionId: " " }, {}, "MCP connection id is invalid."],
  [{ connectionId: "c".repeat(257) }, {}, "MCP connection id is invalid."],
  [{}, { bindingId: 1 }, "MCP binding id is invalid."],
  [{}, { attemptExpiresAt: 0 }, "The MCP authorization attempt has expired."],
  [{}, { attemptExpiresAt: Number.MAX_VALUE }, "The MCP authorization attempt has expired."],
])("refuses the request %j if the service answers %j", async (request, answer, message) => {
  service.startMcpAuthorization.mockResolvedValue({ ...describeStart(), ...answer });
  expect(await open().authorize({ ...REQUEST, ...request })).toBe(message);
  expect(service.cancelMcpAuthorization).not.toHaveBeenCalled();
});
