/*
 * Builds the text of Codex's login file and reads the user's claims from an ID token. The builder
 * takes the account id from those claims and copies the tokens unchanged. A token that can't be
 * decoded gives an empty record instead of an error, so its claims come out as null or false, and
 * the builder then refuses it for lack of an account id.
 */
import { OPENAI } from "./provider-addresses.ts";
import { isRecord, type JsonRecord, readRecord } from "./read-value.ts";

export interface ChatGptJwtClaims {
  accountId: string | null;
  email: string | null;
  fedramp: boolean;
  planType: string | null;
}

interface ChatGptTokens {
  accessToken: string;
  idToken: string;
  refreshToken: string;
}

/** The text of Codex's "auth.json" for a ChatGPT account, as the CLI would write it. */
export function buildCodexChatGptAuthJson({
  accessToken,
  idToken,
  now,
  refreshToken,
}: ChatGptTokens & { now: number }): string {
  const { accountId } = readChatGptJwtClaims(idToken);
  if (!accountId) throw new Error("Codex login did not include a ChatGPT account ID.");
  const auth = {
    auth_mode: "chatgpt",
    OPENAI_API_KEY: null,
    tokens: { id_token: idToken, access_token: accessToken, refresh_token: refreshToken, account_id: accountId },
    last_refresh: new Date(now).toISOString(),
  };
  return `${JSON.stringify(auth, null, 2)}\n`;
}

/** Reads an ID token's claims about the user. The signature isn't checked, since the token came from OpenAI itself. */
export function readChatGptJwtClaims(idToken: string): ChatGptJwtClaims {
  const claims = readPayload(idToken);
  const auth = readRecord(claims[`${OPENAI.api}/auth`]);
  const profile = readRecord(claims[`${OPENAI.api}/profile`]);
  // The top-level e-mail wins, and the profile's is used when that one is missing, blank or no
  // string. `fedramp` needs the boolean true, so the text "true" counts as false.
  return {
    accountId: readClaim(auth.chatgpt_account_id, 200),
    email: readClaim(claims.email, 320) ?? readClaim(profile.email, 320),
    fedramp: auth.chatgpt_account_is_fedramp === true,
    planType: readClaim(auth.chatgpt_plan_type, 80),
  };
}

function readPayload(token: string): JsonRecord {
  const parts = token.split(".");
  // A signed JWT has three parts separated by dots: header, payload and signature. Only the middle
  // one is decoded.
  if (parts.length !== 3) return {};
  try {
    const payload: unknown = JSON.parse(Buffer.from(parts[1]!, "base64url").toString("utf8"));
    return isRecord(payload) ? payload : {};
  } catch {
    return {};
  }
}

function readClaim(value: unknown, maxLength: number): string | null {
  if (typeof value !== "string") return null;
  // Whitespace is collapsed before the cut, so the limit applies to the tidied text. A blank claim
  // becomes null, like a missing one.
  return value.trim().replace(/\s+/g, " ").slice(0, maxLength) || null;
}
