/*
 * Checks the table of backend functions from both sides, with a fake call in place of a
 * connection. The first table of cases feeds answers in and compares what each operation makes of
 * them; the second feeds input in and compares the function kind, name and arguments that reach
 * the call. The last test shows that input is checked before anything is sent.
 */
import { expect, test, vi } from "vitest";
import { type BackendFunctionOperations, createBackendFunctionOperations } from "./backend-functions.ts";
import { findComputerAccessFunction } from "./computer-access-functions.ts";

/**
 * The fake gives the same answer whichever function is called, and records its arguments for later
 * checks.
 */
function begin(answer: unknown) {
  const call = vi.fn(async () => answer);
  return { call, operations: createBackendFunctionOperations(call) };
}

/**
 * What the history members shared by both credential statuses become when the answer lacks them.
 * Cases spread this first and then override the members they set.
 */
const unknownTimes = {
  updatedAt: null,
  lastCheckAttemptAt: null,
  lastValidatedAt: null,
  lastRuntimeAuthFailureAt: null,
  lastRuntimeAuthFailureReason: null,
  maskedKeyHint: null,
};
const noClaude = { accountEmail: null, accountPlan: null, authMode: null, hasToken: false, expiresAt: null };
const noCodex = { accountEmail: null, accountPlan: null, authMode: null, hasAuth: false };
// Each case holds an operation, the backend's answer and the expected result. The answers include
// null, wrong types and blank text, such as updatedAt "6", which is not converted to a number but
// read as null.
test.each<[keyof BackendFunctionOperations, unknown, unknown]>([
  ["fetchClaudeTokenStatus", null, { ...noClaude, ...unknownTimes }],
  [
    "fetchClaudeTokenStatus",
    { accountEmail: "", authMode: "OAuth", hasToken: "true", expiresAt: 5, updatedAt: "6", secret: 1 },
    { ...noClaude, ...unknownTimes, accountEmail: "", expiresAt: 5 },
  ],
  ["fetchCodexAuthCacheStatus", null, { ...noCodex, ...unknownTimes }],
  [
    "fetchCodexAuthCacheStatus",
    { authMode: "chatgpt", hasAuth: true, maskedKeyHint: "…x" },
    { ...noCodex, ...unknownTimes, authMode: "chatgpt", hasAuth: true, maskedKeyHint: "…x" },
  ],
  ["fetchCodexAuthCache", { authJson: " \n", hasAuth: true }, { authJson: null, hasAuth: true, updatedAt: null }],
  ["fetchCodexAuthCache", { authJson: " {} ", updatedAt: 1 }, { authJson: " {} ", hasAuth: false, updatedAt: 1 }],
  ["fetchViewerCodingAgentPreference", { usesCodex: "yes" }, { codingAgents: null, updatedAt: null }],
  [
    "fetchViewerCodingAgentPreference",
    { usesCodex: false, updatedAt: 1 },
    { codingAgents: { codex: false, claudeCode: true }, updatedAt: 1 },
  ],
  ["fetchHostingAccessStatus", { apiKey: "", source: "own" }, { hasAccess: false, source: null }],
  ["fetchHostingAccessStatus", { apiKey: "key", source: "shared" }, { hasAccess: true, source: "shared" }],
  ["fetchViewerIdentity", { userId: " ", email: "a@b.c" }, null],
  ["fetchViewerIdentity", { userId: " u ", email: " ", name: " N " }, { userId: "u", email: null, name: "N" }],
])("%s reads %j", async (operation, answer, result) => {
  // These operations get no input here, so one cast to a function without parameters fits them.
  const { operations } = begin(answer);
  expect(await (operations[operation] as () => Promise<unknown>)()).toEqual(result);
});

/**
 * Covers three ways to give an id: with spaces around it, blank, and missing. The last two both
 * become null.
 */
const account = { accountEmail: " a@b.c ", accountUuid: " " };
const exchangeIdentity = { accountEmail: "a@b.c", accountUuid: null, organizationUuid: null };
/**
 * Nested, to show that a passed-on request arrives with its inner values intact.
 */
const job = { jobId: "j", more: { parts: [1] } };
// Each case holds an operation, its input, then the expected kind, name and arguments of the call,
// and the result.
test.each<[keyof BackendFunctionOperations, unknown[], string, string, object, unknown]>([
  [
    "storeClaudeCodeOauthToken",
    [" t ", account],
    "mutation",
    "claudeTokens:setForViewer",
    { authMode: "oauth", token: "t", exchangeIdentity },
    { expiresAt: 0, updatedAt: 0 },
  ],
  [
    "storeClaudeCodeOauthToken",
    ["t"],
    "mutation",
    "claudeTokens:setForViewer",
    { authMode: "oauth", token: "t" },
    { expiresAt: 0, updatedAt: 0 },
  ],
  [
    "storeClaudeAnthropicApiKey",
    [" k "],
    "mutation",
    "claudeTokens:setForViewer",
    { authMode: "api_key", token: "k" },
    { expiresAt: null, updatedAt: 0 },
  ],
  [
    "storeViewerCodingAgentPreference",
    [{ codex: true, claudeCode: false }],
    "mutation",
    "userSettings:setForViewer",
    { usesCodex: true, usesClaudeCode: false },
    { updatedAt: 0 },
  ],
  ["createDesktopInitUploadSession", [job], "action", "projectInitJobsNode:createUploadSessionForViewer", job, {}],
])("%s calls the backend, given %j", async (operation, input, kind, name, args, result) => {
  // The empty answer brings out the defaults: a missing expiresAt becomes 0 for an OAuth token but
  // null for an API key, and a missing updatedAt becomes 0.
  const { call, operations } = begin({});
  expect(await (operations[operation] as (...input: unknown[]) => Promise<unknown>)(...input)).toEqual(result);
  expect(call).toHaveBeenCalledExactlyOnceWith(kind, name, args);
});

test("wrong input is refused before any call", async () => {
  const { call, operations } = begin({});
  // The cast lets a text such as "yes" past the compiler, as untyped input could at run time.
  const store = (codex: unknown, claudeCode: unknown) =>
    operations.storeViewerCodingAgentPreference({ codex, claudeCode } as { codex: boolean; claudeCode: boolean });
  await expect(store("yes", true)).rejects.toThrow("Desktop coding-agent preference is invalid.");
  await expect(store(false, false)).rejects.toThrow("At least one desktop coding agent must be enabled.");
  await expect(operations.fetchManagedDaemonControlTarget({ instanceId: " " })).rejects.toThrow(
    "Managed daemon target requires an instance id.",
  );
  // Holds because an operation builds its arguments before it calls, so a builder that throws
  // stops it there.
  expect(call).not.toHaveBeenCalled();
  // Every plain object inherits toString, so a lookup that didn't check for own members would find
  // something here.
  expect(() => findComputerAccessFunction("toString")).toThrow("Unknown computer access function: toString");
});
