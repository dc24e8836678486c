/*
 * Drives agent sign-ins through the bridge of `createAgentAuth`, with spies for the account
 * lookup, the control plane and the opening of pages. The tests share one `part` and these spies,
 * so they reset or clear the opener before they count its calls, and they must not leave a sign-in
 * waiting.
 */
import { startService } from "@orvane/service/service";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { followLink, reachProviders } from "../agent-auth/testing/reach-providers.ts";
import { createAgentAuth } from "./create-agent-auth.ts";

beforeEach(() => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

const openValidatedExternalUrlOrThrow = vi.fn(async (_url: string, _source: string) => {});
const resolveDesktopAccountScope = vi.fn();
/**
 * The two store calls answer differently, so a result shows which credential was stored: 9 and 5
 * mean the OAuth token.
 */
const controlPlaneClient = {
  readStoredViewerUserId: vi.fn(async () => "mira"),
  storeClaudeAnthropicApiKey: vi.fn(async () => ({ expiresAt: null, updatedAt: 6 })),
  storeClaudeCodeOauthToken: vi.fn(async () => ({ expiresAt: 9, updatedAt: 5 })),
};
const { part } = createAgentAuth({
  accounts: { homeDir: undefined, resolveDesktopAccountScope, controlPlaneClient: controlPlaneClient as never },
  externalOpener: { openValidatedExternalUrlOrThrow },
  platform: { app: { isPackaged: false } },
});
const { agentAuth } = part.bridge;

test("a credential doesn't reach the account to which the person has switched meanwhile", async () => {
  const service = await startService();
  onTestFinished(() => service.close());
  await reachProviders(service);
  // Plays the person in the browser. `void` lets the opener return without waiting for the link to
  // be followed.
  openValidatedExternalUrlOrThrow.mockImplementation(async (url) => void followLink(url, "continue"));
  const request = { askedBy: 1, anthropicApiKey: null, claudeCodeOauthToken: null };
  const connect = () => agentAuth.refreshDesktopAgentAuth({ agent: "claude", method: "browser", ...request });
  expect(await connect()).toEqual({ expiresAt: 9, updatedAt: 5 });

  // Two lookups within one sign-in get different users, which is the switch of accounts.
  controlPlaneClient.readStoredViewerUserId.mockResolvedValueOnce("mira").mockResolvedValueOnce("tomas");
  await expect(connect()).rejects.toThrow("You have switched to another Orvane account. Connect again to retry.");
  // The one call is from the first sign-in; the second token was never stored.
  expect(controlPlaneClient.storeClaudeCodeOauthToken).toHaveBeenCalledTimes(1);
});

test("each sign-in opens its page, even if an earlier one still waits for the browser", async () => {
  // Drops the link-following of the test before, so no browser answers and each sign-in stays
  // waiting.
  openValidatedExternalUrlOrThrow.mockReset();
  const credentials = { anthropicApiKey: "key", claudeCodeOauthToken: null };
  const connect = (askedBy: number, method: "api_key" | "browser" = "browser") =>
    agentAuth.refreshDesktopAgentAuth({ agent: "claude", method, askedBy, ...credentials });
  // Each entry ends a waiting sign-in in its own way. The last starts another one for a different
  // asker, and its later rejection is swallowed here.
  const endings: [string, () => Promise<unknown>][] = [
    ["a sign-out", async () => part.onAccountChange()],
    ["a key", () => connect(1, "api_key")],
    ["a reloaded page", async () => void connect(2).catch(() => {})],
  ];
  for (const [index, [name, end]] of endings.entries()) {
    // The expectation is attached before the ending, so the rejection finds a handler whenever it
    // comes.
    const abandoned = expect(connect(1), name).rejects.toThrow("Desktop agent authentication canceled.");
    await vi.waitFor(() => expect(openValidatedExternalUrlOrThrow).toHaveBeenCalledTimes(index + 1));
    await end();
    await abandoned;
  }
  // Three abandoned sign-ins and the one from the reloaded page make four openings.
  await vi.waitFor(() => expect(openValidatedExternalUrlOrThrow).toHaveBeenCalledTimes(endings.length + 1));
  // Ends that fourth sign-in, which would otherwise outlast the test.
  await part.onAccountChange();
});

test("a sign-in to Codex looks up the account before it opens a browser, and can be canceled meanwhile", async () => {
  openValidatedExternalUrlOrThrow.mockClear();
  const request = { agent: "codex", method: "browser", apiKey: null, askedBy: 1 } as const;
  const connect = () => agentAuth.refreshDesktopAgentAuth(request);
  resolveDesktopAccountScope.mockRejectedValueOnce(new Error("Sign in to Orvane before using local project state."));
  await expect(connect()).rejects.toThrow("Sign in to Orvane");

  // A lookup that never settles holds the sign-in at this step, so only the cancel can end it.
  resolveDesktopAccountScope.mockReturnValueOnce(new Promise(() => {}));
  const canceled = connect();
  // The rejection comes while the cancel is awaited, before the expectation below is attached;
  // without this handler it would count as unhandled.
  canceled.catch(() => {});
  // The first of the two calls is the rejected lookup above.
  await vi.waitFor(() => expect(resolveDesktopAccountScope).toHaveBeenCalledTimes(2));
  expect(await agentAuth.cancelDesktopAgentAuth({ agent: "codex" })).toEqual({ canceled: true });
  await expect(canceled).rejects.toThrow("Desktop agent authentication canceled.");
  // Nothing is left to cancel the second time.
  expect(await agentAuth.cancelDesktopAgentAuth({ agent: "codex" })).toEqual({ canceled: false });
  expect(openValidatedExternalUrlOrThrow).not.toHaveBeenCalled();
});
