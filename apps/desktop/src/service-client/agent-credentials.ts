/*
 * Turns the backend's untyped answers about stored Claude and Codex credentials into typed
 * objects, and builds the arguments that store a Claude OAuth token. The read functions go through
 * readAnswer, so a missing or mistyped member becomes null or false instead of causing a type
 * error later. They copy members by name, so anything else in an answer goes no further.
 */
import { type AnswerReader, readAnswer } from "./answer-reader.ts";

/** The state of a stored agent credential, without the credential itself. Times are milliseconds since the epoch. */
export interface ClaudeTokenStatus {
  accountEmail: string | null;
  accountPlan: string | null;
  authMode: "api_key" | "oauth" | null;
  hasToken: boolean;
  expiresAt: number | null;
  updatedAt: number | null;
  lastCheckAttemptAt: number | null;
  lastValidatedAt: number | null;
  /** When an agent on a machine last failed to authenticate with the credential. */
  lastRuntimeAuthFailureAt: number | null;
  lastRuntimeAuthFailureReason: string | null;
  maskedKeyHint: string | null;
}

/**
 * Has no expiry, and hasAuth takes the place of hasToken. authMode is declared anew because its
 * set of accepted values differs.
 */
export interface CodexAuthCacheStatus extends Omit<ClaudeTokenStatus, "authMode" | "expiresAt" | "hasToken"> {
  authMode: "chatgpt" | "api_key" | null;
  hasAuth: boolean;
}

export interface CodexAuthCacheContent {
  /** The text of Codex's "auth.json", exactly as stored. */
  authJson: string | null;
  hasAuth: boolean;
  updatedAt: number | null;
}

/** The Claude account that a token belongs to. */
export interface ClaudeAccountMetadata {
  accountEmail?: string | null;
  accountUuid?: string | null;
  organizationUuid?: string | null;
}

/**
 * Values must match exactly: authMode "OAuth" gives null and hasToken "true" gives false, while an
 * empty accountEmail stays "".
 */
export function readClaudeTokenStatus(answer: unknown): ClaudeTokenStatus {
  const status = readAnswer(answer);
  return {
    accountEmail: status.text("accountEmail"),
    accountPlan: status.text("accountPlan"),
    authMode: status.choice("authMode", ["api_key", "oauth"]),
    hasToken: status.flag("hasToken"),
    expiresAt: status.number("expiresAt"),
    ...readCredentialHistory(status),
  };
}

export function readCodexAuthCacheStatus(answer: unknown): CodexAuthCacheStatus {
  const status = readAnswer(answer);
  return {
    accountEmail: status.text("accountEmail"),
    accountPlan: status.text("accountPlan"),
    authMode: status.choice("authMode", ["chatgpt", "api_key"]),
    hasAuth: status.flag("hasAuth"),
    ...readCredentialHistory(status),
  };
}

export function readCodexAuthCacheContent(answer: unknown): CodexAuthCacheContent {
  const content = readAnswer(answer);
  // The trimmed copy serves only as a test: " \n" becomes null, but " {} " keeps its spaces.
  // hasAuth is read separately, so it can be true while authJson is null.
  const authJson = content.text("authJson");
  return {
    authJson: authJson?.trim() ? authJson : null,
    hasAuth: content.flag("hasAuth"),
    updatedAt: content.number("updatedAt"),
  };
}

export function buildClaudeOauthToken(token: string, account?: ClaudeAccountMetadata | null): object {
  return {
    ...(account && {
      exchangeIdentity: {
        accountEmail: account.accountEmail?.trim() || null,
        accountUuid: account.accountUuid?.trim() || null,
        organizationUuid: account.organizationUuid?.trim() || null,
      },
    }),
    authMode: "oauth",
    token: token.trim(),
  };
}

function readCredentialHistory(status: AnswerReader) {
  return {
    updatedAt: status.number("updatedAt"),
    lastCheckAttemptAt: status.number("lastCheckAttemptAt"),
    lastValidatedAt: status.number("lastValidatedAt"),
    lastRuntimeAuthFailureAt: status.number("lastRuntimeAuthFailureAt"),
    lastRuntimeAuthFailureReason: status.text("lastRuntimeAuthFailureReason"),
    maskedKeyHint: status.text("maskedKeyHint"),
  };
}
