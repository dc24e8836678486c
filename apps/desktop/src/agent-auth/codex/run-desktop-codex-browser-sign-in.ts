import { createDesktopAgentAuthCanceledError } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { ChatGptBrowserSignInError } from "./chatgpt-browser-sign-in-error.ts";
import type { HandOverLocalPort } from "./codex-credentials-request.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";
import { LOG_TAG } from "./log-tag.ts";
import { startChatGptBrowserSignIn } from "./start-chatgpt-browser-sign-in.ts";

export interface DesktopCodexBrowserSignIn {
  handOverLocalPort?: HandOverLocalPort;
  onProgress(event: DesktopAgentAuthProgressEvent): void;
  openExternalUrl(url: string): Promise<unknown>;
  requestId: string;
  saveAuthJson(authJson: string): Promise<unknown>;
  signal: AbortSignal;
}

/** One ChatGPT sign-in in the person's browser. */
export async function runDesktopCodexBrowserSignIn({
  handOverLocalPort,
  onProgress,
  openExternalUrl,
  requestId,
  saveAuthJson,
  signal,
}: DesktopCodexBrowserSignIn): Promise<void> {
  // Logs only the names of errors: their messages may contain the address or parts of a response.
  const warn = (fields: object) => console.warn(LOG_TAG, { requestId, ...fields });
  const attempt = await startChatGptBrowserSignIn({
    handOverLocalPort,
    onEvent: (event) => console.info(LOG_TAG, { requestId, ...event }),
    saveCredential: saveAuthJson,
    signal,
  }).catch(passOn);
  try {
    // Also sends the page the address: it can offer the address if no browser opens.
    onProgress({ type: "codex_browser_login_url", loginUrl: attempt.authorizeUrl });
    openExternalUrl(attempt.authorizeUrl).catch((error: unknown) =>
      warn({ status: "browser_open_failed", error: nameOf(error) }),
    );
    await attempt.completion.catch(passOn);
  } finally {
    await attempt.close();
  }

  function passOn(error: unknown): never {
    if (!(error instanceof ChatGptBrowserSignInError)) throw error;
    const cause = error.cause === undefined ? null : nameOf(error.cause);
    warn({ status: "browser_sign_in_failed", code: error.code, cause });
    throw error.code === "canceled" ? createDesktopAgentAuthCanceledError() : error;
  }
}

function nameOf(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
