import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { resolveManagedCodexAuthHomeDir } from "../../managed-codex/managed-codex-paths.ts";
import { throwIfDesktopAgentAuthCanceled } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { commitManagedCodexAuthJson } from "./codex-auth-home.ts";
import type { CodexCredentialsRequest, CodexSignInRun } from "./codex-credentials-request.ts";
import { LOG_TAG } from "./log-tag.ts";
import { runDesktopCodexBrowserSignIn } from "./run-desktop-codex-browser-sign-in.ts";
import { signInWithManagedCodex } from "./sign-in-with-managed-codex.ts";

export interface CodexCredentials {
  /** `CODEX_HOME` of the account. */
  authHomeDir: string;
  /** The text of Codex's "auth.json", only with `captureOnly`. */
  authJson?: string;
  method: CodexCredentialsRequest["method"];
  /** When the service stored the credential, by its clock; null if it stored nothing. */
  updatedAt: number | null;
}

/**
 * Signs in to Codex. Unless `captureOnly` is set, stores the credential in the service, for all machines, and in the
 * account's `CODEX_HOME`.
 */
export async function refreshCodexCredentials(
  request: CodexCredentialsRequest,
  run: CodexSignInRun,
): Promise<CodexCredentials> {
  const requestId = randomUUID();
  console.info(LOG_TAG, { requestId, status: "start" });
  try {
    throwIfDesktopAgentAuthCanceled(run.signal);
    const { method } = request;
    const { authJson, updatedAt, ...details } =
      method === "browser"
        ? await signInByBrowser(request, run, requestId)
        : await signInWithManagedCodex(request, run);
    console.info(LOG_TAG, { requestId, status: "ok", ...details, method, updatedAt });
    const authHomeDir = resolveManagedCodexAuthHomeDir(request.place);
    return { authHomeDir, ...(request.captureOnly && { authJson }), method, updatedAt };
  } catch (error) {
    console.warn(LOG_TAG, { requestId, status: "error", error: errorMessage(error) });
    throw error;
  }
}

/** Stores a credential in the service and in the account's `CODEX_HOME`. Returns the service's `updatedAt` for it. */
export async function storeCodexAuthJson(
  { place, storeCodexAuthCache }: Pick<CodexCredentialsRequest, "place" | "storeCodexAuthCache">,
  authJson: string,
): Promise<number> {
  // Uploaded first, so that a failed upload leaves this computer's sign-in as it was.
  const { updatedAt } = await storeCodexAuthCache(authJson);
  await commitManagedCodexAuthJson(resolveManagedCodexAuthHomeDir(place), authJson);
  return updatedAt;
}

async function signInByBrowser(request: CodexCredentialsRequest, run: CodexSignInRun, requestId: string) {
  let authJson = "";
  let updatedAt: number | null = null;
  await runDesktopCodexBrowserSignIn({
    ...run,
    handOverLocalPort: request.handOverLocalPort,
    openExternalUrl: request.openExternalUrl,
    requestId,
    async saveAuthJson(text) {
      authJson = text;
      if (request.captureOnly) return;
      run.onStoring();
      updatedAt = await storeCodexAuthJson(request, text);
    },
  });
  return { authJson, updatedAt };
}
