/*
 * Turns untyped values into exact agent preferences and sign-in requests, and checks sign-in
 * results before a page gets them. Objects must be records and are rebuilt from named fields, so
 * extra fields don't pass through, and a value that doesn't fit throws. Requests and results split
 * on `agent`, because the methods and secrets of Claude and Codex differ.
 */
import { isText, readText } from "@orvane/forgebay-core/read-value";
import type { ClaudeExchangeIdentity } from "../../agent-auth/claude/create-claude-credentials.ts";
import type { ClaudeLoginTokenResponse } from "../../agent-auth/claude/exchange-claude-setup-oauth-code.ts";
import { type Fields, oneOf, record, text } from "../checks.ts";
import { fieldOf } from "../contract/event-readers.ts";
import {
  AGENTS,
  type Agent,
  CLAUDE_AUTH_METHODS,
  CODEX_AUTH_METHODS,
  type DesktopCodingAgentPreference,
  type DesktopOnboardingAgentAuthAcquisitionRequest,
  type DesktopOnboardingAgentAuthAcquisitionResult,
  type DesktopOnboardingAgentAuthRefreshRequest,
} from "../contract/onboarding.ts";

export function normalizeDesktopOnboardingAgent(value: unknown): Agent {
  return oneOf(value, AGENTS, "Invalid desktop onboarding agent.");
}

export function normalizeDesktopOnboardingAgentDisconnectRequest(value: unknown): { agent: Agent } {
  const request = record(value, "Invalid desktop onboarding agent disconnect request.");
  return { agent: normalizeDesktopOnboardingAgent(request.agent) };
}

export function normalizeDesktopCodingAgentPreference(value: unknown): DesktopCodingAgentPreference {
  const invalid = "Invalid desktop coding-agent preference.";
  const { codex, claudeCode } = record(value, invalid);
  if (typeof codex !== "boolean" || typeof claudeCode !== "boolean") throw new Error(invalid);
  // Must follow the type check: `!undefined` is true, so an empty record would otherwise get this
  // message instead of the one for an invalid preference.
  if (!codex && !claudeCode) throw new Error("At least one desktop coding agent must be enabled.");
  return { codex, claudeCode };
}

/** Ignores a key or token that the chosen method doesn't use. */
export function normalizeDesktopOnboardingAgentAuthRefreshRequest(
  value: unknown,
): DesktopOnboardingAgentAuthRefreshRequest {
  const request = record(value, "Invalid desktop onboarding agent auth refresh request.");
  const agent = normalizeDesktopOnboardingAgent(request.agent);
  // With `||`, an empty text also falls back to "browser", not just a missing one. An unknown
  // method gets no fallback and fails in `oneOf` below.
  const asked = readText(request.method) || "browser";
  if (agent === "codex") {
    const method = oneOf(asked, CODEX_AUTH_METHODS, "Invalid desktop Codex auth method.");
    // The key is read only for "api_key". With "browser", a malformed key can't fail the request,
    // and a valid one is replaced by null.
    const apiKey = method === "api_key" ? text(request.apiKey, "Codex API key is required.") : null;
    return { agent, method, apiKey };
  }
  // Only Claude gets this far, so "device_code" fails here although the page's query type allows
  // it. At most one of the two secrets below is filled; "browser" leaves both null.
  const method = oneOf(asked, CLAUDE_AUTH_METHODS, "Invalid desktop Claude Code auth method.");
  return {
    agent,
    method,
    anthropicApiKey: method === "api_key" ? text(request.anthropicApiKey, "Anthropic API key is required.") : null,
    claudeCodeOauthToken:
      method === "manual_token" ? text(request.claudeCodeOauthToken, "Claude Code OAuth token is required.") : null,
  };
}

export function normalizeDesktopOnboardingAgentAuthAcquisitionRequest(
  value: unknown,
): DesktopOnboardingAgentAuthAcquisitionRequest {
  const request = record(value, "Invalid desktop agent auth acquisition request.");
  const agent = normalizeDesktopOnboardingAgent(request.agent);
  // No default applies here, unlike in a refresh, so a request without a method throws.
  const asked = readText(request.method);
  const invalid = "Invalid desktop agent auth acquisition method.";
  // Codex returns at this point, which drops any `claudeLogin` sent with it.
  if (agent === "codex") return { agent, method: oneOf(asked, ["browser", "device_code"], invalid) };
  const method = oneOf(asked, ["browser"], invalid);
  // Without `claudeLogin`, the page gets a one-year token instead of a full login.
  return request.claudeLogin === true ? { agent, method, claudeLogin: true } : { agent, method };
}

/**
 * All checks of a result share this text, so it tells neither which field failed nor what the
 * field held.
 */
const INVALID_RESULT = "Invalid desktop agent auth acquisition result.";

/** Gives the page only complete credentials, without further fields. */
export function normalizeDesktopOnboardingAgentAuthAcquisitionResult(
  value: unknown,
): DesktopOnboardingAgentAuthAcquisitionResult {
  const result = record(value, INVALID_RESULT);
  // Any agent other than "codex" continues on the Claude path, where `oneOf` accepts only
  // "claude".
  if (result.agent === "codex") {
    const method = oneOf(result.method, ["browser", "device_code"], INVALID_RESULT);
    return { agent: result.agent, method, authJson: filledText(result.authJson) };
  }
  // Computed ahead of the object so that the key can be left out: spreading undefined adds
  // nothing, whereas a direct assignment would leave a `tokenResponse` key that holds undefined.
  const tokenResponse = normalizeClaudeLoginTokenResponse(result.tokenResponse);
  return {
    agent: oneOf(result.agent, ["claude"], INVALID_RESULT),
    authMode: oneOf(result.authMode, ["oauth"], INVALID_RESULT),
    token: filledText(result.token),
    exchangeIdentity: readExchangeIdentity(result.exchangeIdentity),
    ...(tokenResponse && { tokenResponse }),
  };
}

/**
 * Undefined passes through, since a result may come without login tokens. A response that is there
 * must be complete: if one of the five fields is missing, the whole result is refused.
 */
export function normalizeClaudeLoginTokenResponse(value: unknown): ClaudeLoginTokenResponse | undefined {
  if (value === undefined) return undefined;
  const response = record(value, INVALID_RESULT);
  return {
    access_token: plainText(response.access_token),
    refresh_token: plainText(response.refresh_token),
    expires_in: seconds(response.expires_in),
    refresh_token_expires_in: seconds(response.refresh_token_expires_in),
    scope: plainText(response.scope),
  };
}

/**
 * Null and missing differ here: null is a valid answer for each of the three names, but the name
 * must be there. `{ accountEmail: null }` alone throws, because `accountUuid` is undefined and so
 * isn't text.
 */
function readExchangeIdentity(value: unknown): ClaudeExchangeIdentity {
  const identity: Fields = record(value, INVALID_RESULT);
  const textOrNull = (name: string) => (identity[name] === null ? null : plainText(fieldOf(identity, name)));
  return {
    accountEmail: textOrNull("accountEmail"),
    accountUuid: textOrNull("accountUuid"),
    organizationUuid: textOrNull("organizationUuid"),
  };
}

/** Doesn't trim: credentials must keep every character. */
function filledText(value: unknown): string {
  // Called only for its check. Its return value is ignored, and the caller gets the original
  // value.
  text(value, INVALID_RESULT);
  return value as string;
}

function plainText(value: unknown): string {
  if (!isText(value)) throw new Error(INVALID_RESULT);
  return value;
}

/**
 * `Number.isInteger` converts nothing, so 3600 passes while "3600", 1.5 and NaN throw. Zero and
 * negative lifetimes throw as well.
 */
function seconds(value: unknown): number {
  if (!Number.isInteger(value) || (value as number) <= 0) throw new Error(INVALID_RESULT);
  return value as number;
}
