import { readChatGptJwtClaims } from "@orvane/forgebay-core/codex-chatgpt-auth-json";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { parseJson } from "../codex-run/extract-progress-update.ts";

/**
 * Whether one of Codex's "auth.json" texts is a later state of the same sign-in. Codex refreshes its tokens while it
 * works, and OpenAI then rejects the earlier ones.
 */
export function isRenewedCodexAuthJson(authJson: string, earlier: string): boolean {
  const renewed = readSignIn(authJson);
  const known = readSignIn(earlier);
  return !!known.person && renewed.person === known.person && renewed.refreshedAt > known.refreshedAt;
}

function readSignIn(authJson: string) {
  const auth = readRecord(parseJson(authJson));
  const { accountId, email } = readChatGptJwtClaims(readText(readRecord(auth.tokens).id_token));
  return { person: accountId && `${accountId} ${email}`, refreshedAt: Date.parse(readText(auth.last_refresh)) };
}
