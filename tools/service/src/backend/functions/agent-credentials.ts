/*
 * Keeps each viewer's Claude and Codex logins in the model, and answers the client's calls to
 * read, replace and clear them. The handlers reach the logins through findLogins, which returns
 * the viewer's own record from the model, so an assignment to one of its fields is the save
 * itself. A Claude login is stored field by field, while a Codex login is stored as the JSON text
 * received and parsed again whenever it has to be described. Status answers and
 * describeConnections shorten keys with mask, while getAuthJsonForViewer returns the whole text.
 */
import { readChatGptJwtClaims } from "@orvane/forgebay-core/codex-chatgpt-auth-json";
import { isFilledText, readRecord } from "@orvane/forgebay-core/read-value";
import { isOneOf, optional, orNull } from "../../find-mismatch.ts";
import type { AgentLogins, ClaudeCredential, CodexCredential } from "../../model/model.ts";
import {
  BackendError,
  type BackendFunctions,
  type CallContext,
  mutation,
  query,
  requireViewer,
} from "../backend-function.ts";

/**
 * 365 × 24 × 3,600,000 = 31,536,000,000 ms, added to the time of saving to give an OAuth login its
 * expiry.
 */
const YEAR_MS = 365 * 24 * 3_600_000;
/**
 * Both status queries spread these in, so a stored login is reported with null for every check
 * field.
 */
const NEVER_CHECKED = {
  lastCheckAttemptAt: null,
  lastValidatedAt: null,
  lastRuntimeAuthFailureAt: null,
  lastRuntimeAuthFailureReason: null,
};

const CLAUDE_CREDENTIAL = {
  authMode: isOneOf("oauth", "api_key"),
  token: isFilledText,
  exchangeIdentity: optional({
    accountEmail: orNull(isFilledText),
    accountUuid: orNull(isFilledText),
    organizationUuid: orNull(isFilledText),
  }),
};

/** The coding agents' logins that the service keeps for its machines. */
export const agentCredentialFunctions: BackendFunctions = {
  "claudeTokens:getForViewer": query({}, (context) => {
    const { claude } = findLogins(context);
    if (!claude) return { hasToken: false };
    const { authMode, accountEmail, expiresAt, updatedAt, token } = claude;
    return {
      ...NEVER_CHECKED,
      hasToken: true,
      authMode,
      accountEmail,
      accountPlan: authMode === "oauth" ? "max" : null,
      expiresAt,
      updatedAt,
      maskedKeyHint: authMode === "api_key" ? mask(token) : null,
    };
  }),

  "claudeTokens:setForViewer": mutation(CLAUDE_CREDENTIAL, (context, { authMode, exchangeIdentity, token }) => {
    // Null stands for no expiry, which is how API keys are stored.
    const expiresAt = authMode === "oauth" ? context.now + YEAR_MS : null;
    findLogins(context).claude = {
      authMode,
      token,
      accountEmail: exchangeIdentity?.accountEmail ?? null,
      expiresAt,
      updatedAt: context.now,
    };
    // The answer leaves expiresAt out for an API key, although the stored record holds null there.
    return { updatedAt: context.now, ...(expiresAt === null ? {} : { expiresAt }) };
  }),

  "claudeTokens:clearForViewer": mutation({}, (context) => {
    findLogins(context).claude = null;
    return null;
  }),

  "codexAuthCaches:getForViewer": query({}, (context) => {
    const { codex } = findLogins(context);
    if (!codex) return { hasAuth: false };
    const { claims, key } = readCodexAuth(codex.authJson);
    return {
      ...NEVER_CHECKED,
      hasAuth: true,
      authMode: key ? "api_key" : "chatgpt",
      accountEmail: claims.email,
      accountPlan: claims.planType,
      updatedAt: codex.updatedAt,
      maskedKeyHint: key && mask(key),
    };
  }),

  "codexAuthCaches:getAuthJsonForViewer": query({}, (context) => {
    const { codex } = findLogins(context);
    return { hasAuth: Boolean(codex), authJson: codex?.authJson ?? null, updatedAt: codex?.updatedAt ?? null };
  }),

  "codexAuthCaches:setForViewer": mutation({ authJson: isFilledText }, (context, { authJson }) => {
    // Called for its exception alone: text that doesn't parse throws before the assignment below,
    // so the earlier login stays in place.
    parseAuthJson(authJson);
    findLogins(context).codex = { authJson, updatedAt: context.now };
    return { updatedAt: context.now };
  }),

  "codexAuthCaches:clearForViewer": mutation({}, (context) => {
    findLogins(context).codex = null;
    return null;
  }),
};

/** Describes for people what each agent signs in with; null for an agent without a login. */
export function describeConnections(context: CallContext): Record<"claude" | "codex", string | null> {
  const { claude, codex } = findLogins(context);
  return { claude: claude ? describeClaude(claude) : null, codex: codex ? describeCodex(codex) : null };
}

function describeClaude({ accountEmail, authMode, token }: ClaudeCredential): string {
  if (authMode === "api_key") return `API key ${mask(token)}`;
  return accountEmail ? `Claude account ${accountEmail}` : `Token ${mask(token)}`;
}

function describeCodex({ authJson }: CodexCredential): string {
  const { claims, key } = readCodexAuth(authJson);
  return key ? `API key ${mask(key)}` : `ChatGPT account ${claims.email}`;
}

function findLogins(context: CallContext): AgentLogins {
  const { id } = requireViewer(context);
  // The first call for a viewer stores an empty record, and later calls return that same object.
  // Callers can therefore assign to it without checking whether it exists.
  context.model.agentLogins[id] ??= {};
  return context.model.agentLogins[id];
}

function readCodexAuth(authJson: string) {
  const { OPENAI_API_KEY: key, tokens } = parseAuthJson(authJson);
  const claims = readChatGptJwtClaims(String(readRecord(tokens).id_token));
  // A missing, empty or non-string key becomes null, and callers then describe the login as a
  // ChatGPT account.
  return { claims, key: typeof key === "string" && key !== "" ? key : null };
}

/**
 * Turns a syntax error into a BackendError, so that setting and reading a login fail with the same
 * message.
 */
function parseAuthJson(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text) as Record<string, unknown>;
  } catch {
    throw new BackendError("Codex auth is not valid JSON.");
  }
}

/**
 * Keeps the last four characters: "example-key-1234" becomes "…1234".
 */
function mask(key: string): string {
  return `…${key.slice(-4)}`;
}
