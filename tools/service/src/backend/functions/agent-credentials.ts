import {
  BackendError,
  type BackendFunctions,
  mutation,
  query,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

const YEAR_MS = 365 * 24 * 3_600_000;
const NEVER_CHECKED = {
  lastCheckAttemptAt: null,
  lastValidatedAt: null,
  lastRuntimeAuthFailureAt: null,
  lastRuntimeAuthFailureReason: null,
};

/** The coding agents' logins that the service keeps for its machines. */
export const agentCredentialFunctions: BackendFunctions = {
  "claudeTokens:getForViewer": query((context) => {
    const { claude } = requireViewer(context);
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

  "claudeTokens:setForViewer": mutation((context, args) => {
    const viewer = requireViewer(context);
    const token = textArgument(args, "token");
    const authMode = args.authMode === "api_key" ? "api_key" : "oauth";
    const identity = args.exchangeIdentity as { accountEmail?: string | null } | undefined;
    const expiresAt = authMode === "oauth" ? context.now + YEAR_MS : null;
    viewer.claude = {
      authMode,
      token,
      accountEmail: identity?.accountEmail ?? null,
      expiresAt,
      updatedAt: context.now,
    };
    return { updatedAt: context.now, ...(expiresAt === null ? {} : { expiresAt }) };
  }),

  "claudeTokens:clearForViewer": mutation((context) => {
    requireViewer(context).claude = null;
    return null;
  }),

  "codexAuthCaches:getForViewer": query((context) => {
    const { codex } = requireViewer(context);
    if (!codex) return { hasAuth: false };
    const { OPENAI_API_KEY: key } = parseAuthJson(codex.authJson);
    const byKey = typeof key === "string" && key !== "";
    return {
      ...NEVER_CHECKED,
      hasAuth: true,
      authMode: byKey ? "api_key" : "chatgpt",
      accountEmail: null,
      accountPlan: null,
      updatedAt: codex.updatedAt,
      maskedKeyHint: byKey ? mask(key) : null,
    };
  }),

  "codexAuthCaches:getAuthJsonForViewer": query((context) => {
    const { codex } = requireViewer(context);
    return { hasAuth: codex !== null, authJson: codex?.authJson ?? null, updatedAt: codex?.updatedAt ?? null };
  }),

  "codexAuthCaches:setForViewer": mutation((context, args) => {
    const authJson = textArgument(args, "authJson");
    parseAuthJson(authJson);
    requireViewer(context).codex = { authJson, updatedAt: context.now };
    return { updatedAt: context.now };
  }),

  "codexAuthCaches:clearForViewer": mutation((context) => {
    requireViewer(context).codex = null;
    return null;
  }),
};

function parseAuthJson(text: string): Record<string, unknown> {
  try {
    return JSON.parse(text) as Record<string, unknown>;
  } catch {
    throw new BackendError("Codex auth is not valid JSON.");
  }
}

function mask(key: string): string {
  return `…${key.slice(-4)}`;
}
