import { buildCodexChatGptAuthJson } from "@orvane/forgebay-core/codex-chatgpt-auth-json";
import { readAnswerText } from "@orvane/forgebay-core/read-answer-text";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";
import { parsePrivateJson } from "../../sign-in/parse-private-json.ts";
import { ChatGptBrowserSignInError } from "./chatgpt-browser-sign-in-error.ts";
import { CODEX_OAUTH_TOKEN_URL, MANAGED_CODEX_OAUTH_CLIENT_ID } from "./codex-oauth-params.ts";

export interface CodexCodeExchange {
  code: string;
  onAnswer(httpStatus: number): void;
  redirectUri: string;
  signal: AbortSignal;
  verifier: string;
}

/** Exchanges the authorization code from the browser for the text of Codex's "auth.json". */
export async function exchangeCodexCode(exchange: CodexCodeExchange): Promise<string> {
  const response = await askForTokens(exchange).catch((error: unknown) => {
    throw new ChatGptBrowserSignInError("token_exchange_failed", error);
  });
  exchange.onAnswer(response.status);
  if (!response.ok) {
    response.body?.cancel().catch(() => {});
    throw new ChatGptBrowserSignInError("token_exchange_failed");
  }
  try {
    const tokens = readRecord(parsePrivateJson(await readAnswerText(response), "OpenAI's answer"));
    const read = (name: string) => readText(tokens[name]) || fail(`The answer has no ${name}.`);
    return buildCodexChatGptAuthJson({
      idToken: read("id_token"),
      accessToken: read("access_token"),
      refreshToken: read("refresh_token"),
      now: Date.now(),
    });
  } catch (error) {
    throw new ChatGptBrowserSignInError("token_response_invalid", error);
  }
}

function askForTokens({ code, redirectUri, signal, verifier }: CodexCodeExchange): Promise<Response> {
  const form = new URLSearchParams({
    grant_type: "authorization_code",
    client_id: MANAGED_CODEX_OAUTH_CLIENT_ID,
    code,
    redirect_uri: redirectUri,
    code_verifier: verifier,
  });
  return fetchWithSystemTrust(CODEX_OAUTH_TOKEN_URL, {
    method: "POST",
    headers: { "Content-Type": "application/x-www-form-urlencoded" },
    body: form.toString(),
    // Follows no redirect: its target would get the code and the verifier.
    redirect: "manual",
    signal,
  });
}

function fail(message: string): never {
  throw new Error(message);
}
