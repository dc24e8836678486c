/*
 * Covers the onboarding and agent sign-in handlers from the page's side of the bridge, with fake
 * components behind it. The tables go from requests that are checked and passed on, through
 * sign-ins and the credentials handed back, to the reports about failed sign-ins. Most rows pair
 * an input with either what must come through or how it must fail, and the test body branches on
 * which of the two it finds.
 */
import { expect, test, vi } from "vitest";
import { DesktopClaudeOauthError } from "../../agent-auth/claude/desktop-claude-oauth-error.ts";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

type Onboarding = DesktopPageObjects["desktopOnboarding"];

/**
 * What a bare path is filled up to: the fields that weren't sent arrive as null, not undefined.
 * Other rows spread this object and replace only what they select.
 */
const directory = {
  alias: null,
  selectedPath: "/p",
  selectedProjectRootEntryRelPaths: null,
  selectedRepoRelPaths: null,
};

// The last entry of a row is either the expected component calls or the expected message. Of the
// two selections, the repo path " a " arrives trimmed while "Icon\r" keeps its carriage return,
// which belongs to the file's name.
test.each<[string, (onboarding: Onboarding) => unknown, unknown]>([
  [
    "no agent at all",
    (onboarding) => onboarding.setCodingAgentPreference({ codex: false, claudeCode: false }),
    "At least one desktop coding agent must be enabled.",
  ],
  [
    "a preference as text",
    (onboarding) => onboarding.setCodingAgentPreference({ codex: true, claudeCode: "true" as never }),
    "Invalid desktop coding-agent preference.",
  ],
  [
    "a bare path",
    (onboarding) => onboarding.validateProjectDirectory(" /p "),
    [["projectSelection.validateProjectDirectory", directory]],
  ],
  [
    "a selection",
    (onboarding) =>
      onboarding.validateProjectDirectory({
        path: "/p",
        selectedProjectRootEntryRelPaths: ["Icon\r"],
        selectedRepoRelPaths: [" a "],
      } as never),
    [
      [
        "projectSelection.validateProjectDirectory",
        { ...directory, selectedProjectRootEntryRelPaths: ["Icon\r"], selectedRepoRelPaths: ["a"] },
      ],
    ],
  ],
  [
    "a selection of numbers",
    (onboarding) => onboarding.validateProjectDirectory({ selectedPath: "/p", selectedRepoRelPaths: [1 as never] }),
    "Invalid desktop project selected repo paths.",
  ],
  [
    "a relative path",
    (onboarding) => onboarding.validateProjectDirectory("p"),
    "Desktop project directory path must be absolute.",
  ],
  [
    "an alias as it was typed",
    (onboarding) => onboarding.validateProjectAlias(" Box "),
    [["projectSelection.validateProjectAlias", { alias: " Box " }]],
  ],
  ["a wizard list", (onboarding) => onboarding.setWizardState([] as never), "Invalid desktop onboarding state."],
  [
    "an unknown agent",
    (onboarding) => onboarding.cancelAgentAuth({ agent: "other" as never }),
    "Invalid desktop onboarding agent.",
  ],
])("checks what pages send: %s", async (_input, call, outcome) => {
  expect(await reachedBy(({ desktopOnboarding }) => call(desktopOnboarding))).toEqual(outcome);
});

/**
 * Added by the handler to each checked request. Only the types are compared, since the number and
 * the function are made by the bridge.
 */
const asker = { askedBy: expect.any(Number), onProgress: expect.any(Function) };

// A string is the message of a refusal, an object the request that must reach the component.
// Without a method, Codex falls back to the browser and its key "k" is dropped. Claude doesn't
// read apiKey, and with a pasted token the token is trimmed to "t" while the unused Anthropic key
// becomes null.
test.each<[string, object, unknown]>([
  ["Codex without a method", { agent: "codex", apiKey: "k" }, { agent: "codex", method: "browser", apiKey: null }],
  ["Codex with a blank key", { agent: "codex", method: "api_key", apiKey: " " }, "Codex API key is required."],
  [
    "Claude with Codex's kind of key",
    { agent: "claude", method: "api_key", apiKey: "k" },
    "Anthropic API key is required.",
  ],
  [
    "Claude with a pasted token",
    { agent: "claude", method: "manual_token", claudeCodeOauthToken: " t ", anthropicApiKey: "k" },
    { agent: "claude", method: "manual_token", claudeCodeOauthToken: "t", anthropicApiKey: null },
  ],
  ["Claude by device code", { agent: "claude", method: "device_code" }, "Invalid desktop Claude Code auth method."],
])("signs in, or says what is wrong: %s", async (_case, query, outcome) => {
  const refreshDesktopAgentAuth = vi.fn(async () => "signed in");
  const { desktopOnboarding } = openBridge({ components: { agentAuth: { refreshDesktopAgentAuth } } }).load();
  const signIn = desktopOnboarding.refreshAgentAuth(query as never);
  if (typeof outcome === "string") {
    // Given an Error, toThrow compares the whole message; a plain string would also match a part
    // of it.
    await expect(signIn).rejects.toThrow(new Error(outcome));
    // A refused query must not start a sign-in.
    expect(refreshDesktopAgentAuth).not.toHaveBeenCalled();
  } else {
    expect(await signIn).toBe("signed in");
    expect(refreshDesktopAgentAuth).toHaveBeenCalledWith({ ...(outcome as object), ...asker });
  }
});

const identity = { accountEmail: "a@b", accountUuid: null, organizationUuid: null };
const claude = { agent: "claude", authMode: "oauth", token: " t ", exchangeIdentity: identity };
/**
 * Both lifetimes are above zero here; the row with expires_in set to 0 is refused as expired.
 */
const login = { access_token: "a", refresh_token: "r", expires_in: 5, refresh_token_expires_in: 6, scope: "" };

// The last entry is what the page receives, or null where the acquisition must fail. The home of
// the Codex login and the id in the token response are dropped. The Claude token " t " is handed
// over with its spaces, unlike a token pasted into a sign-in request. A tokenResponse may be
// absent, but not null.
test.each<[string, object, object | null]>([
  [
    "a Codex login",
    { agent: "codex", method: "browser", authJson: "{}", home: "/x" },
    { agent: "codex", method: "browser", authJson: "{}" },
  ],
  ["a Claude token", claude, claude],
  ["a full Claude login", { ...claude, tokenResponse: { ...login, id: 1 } }, { ...claude, tokenResponse: login }],
  ["a Claude login without its token response", { ...claude, tokenResponse: null }, null],
  ["a Claude login that has expired", { ...claude, tokenResponse: { ...login, expires_in: 0 } }, null],
  ["a Claude token without its account", { ...claude, exchangeIdentity: {} }, null],
])("gives the page only complete credentials, without further fields: %s", async (_case, result, handed) => {
  const components = { agentAuth: { acquireDesktopAgentAuth: async () => result } };
  const { desktopOnboarding } = openBridge({ components }).load();
  // The query names Claude even in the Codex row: the check goes by the agent in the result and
  // doesn't compare it with the one asked for.
  const acquisition = desktopOnboarding.acquireAgentAuth({ agent: "claude", method: "browser" });
  if (handed) expect(await acquisition).toEqual(handed);
  else await expect(acquisition).rejects.toThrow("Invalid desktop agent auth acquisition result.");
});

// The last entry is the expected code and stage of the report, or null where nothing may be
// reported. Cancelling is recognized by the error's name, AbortError. An error without a code of
// its own is reported as "unknown" at the stage "provider_auth".
test.each([
  ["a browser sign-in", "browser", new Error("secret"), { code: "unknown", stage: "provider_auth" }],
  [
    "a Claude error",
    "browser",
    new DesktopClaudeOauthError("token_exchange_failed", { cause: new Error("secret") }),
    { code: "token_exchange_failed", stage: "token_exchange" },
  ],
  ["a cancelled sign-in", "browser", Object.assign(new Error("secret"), { name: "AbortError" }), null],
  ["a refused key", "api_key", new Error("secret"), null],
])("reports only failed browser sign-ins that weren't cancelled: %s", async (_case, method, failure, reported) => {
  const captureException = vi.fn();
  const refreshDesktopAgentAuth = () => Promise.reject(failure);
  const { desktopOnboarding } = openBridge({
    components: { agentAuth: { refreshDesktopAgentAuth }, crashReporting: { captureException } },
  }).load();

  // The key is the word "secret" as well, so the last check also catches a report that copies the
  // request.
  const query = { agent: "claude", method, anthropicApiKey: "secret" } as const;
  // The page is still told the failure's own message; it is only the report that withholds it.
  await expect(desktopOnboarding.refreshAgentAuth(query as never)).rejects.toThrow(failure.message);
  expect(captureException).toHaveBeenCalledTimes(reported ? 1 : 0);
  if (!reported) return;
  const [error, context] = captureException.mock.calls[0]!;
  expect(error).toMatchObject({ name: reported.code, message: "Claude browser authentication failed." });
  expect(context.tags).toMatchObject({ desktop_oauth_stage: reported.stage });
  // A cause would carry the original error, and with it the secret, into the report.
  expect(error.cause).toBeUndefined();
  expect(JSON.stringify(context)).not.toContain("secret");
});
