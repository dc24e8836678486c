import { isRecord, type JsonRecord, readText } from "@orvane/forgebay-core/read-value";

const PRODUCED = "Desktop Codex auth refresh produced";

/** Refuses an "auth.json" with which no agent could sign in. */
export function assertManagedCodexAuthJsonHasCredentialCarrier(authJson: string): void {
  const lack = findLack(parse(authJson));
  if (lack) throw new Error(`${PRODUCED} ${lack}.`);
}

function findLack(auth: JsonRecord): string | false {
  const hasKey = readText(auth.OPENAI_API_KEY) !== "";
  const hasTokens = isRecord(auth.tokens);
  const hasIdentity = readText(auth.agent_identity) !== "";
  const mode = typeof auth.auth_mode === "string" ? auth.auth_mode.trim().replace(/[-_]/g, "").toLowerCase() : null;
  switch (mode) {
    case null:
      return !(hasKey || hasTokens || hasIdentity) && "auth.json without credentials";
    case "apikey":
      return !hasKey && "API-key auth without an API key";
    case "chatgpt":
    case "chatgptauthtokens":
      return !hasTokens && "ChatGPT auth without tokens";
    case "agentidentity":
      return !hasIdentity && "agent identity auth without an identity token";
    default:
      return Object.keys(auth).length < 2 && "unknown auth mode without credentials";
  }
}

function parse(authJson: string): JsonRecord {
  let auth: unknown;
  try {
    auth = JSON.parse(authJson);
  } catch {
    // Replaces the parser's message, which would quote part of the credentials.
    throw new Error(`${PRODUCED} unreadable auth.json.`);
  }
  if (!isRecord(auth)) throw new Error(`${PRODUCED} invalid auth.json.`);
  return auth;
}
