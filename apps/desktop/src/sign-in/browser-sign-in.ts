import type { DesktopAuthStorage } from "./auth-storage.ts";
import { startCallbackServer } from "./callback-server.ts";
import { postSignInStep } from "./post-sign-in-step.ts";
import { throwIfSignalAborted, untilCanceled } from "./sign-in-cancellation.ts";

export interface DesktopBrowserSignIn {
  /** The control plane; only its scheme, host and port count. */
  baseUrl: string;
  openExternal(url: string): Promise<unknown>;
  /** The identity provider at which the user signs in. */
  provider?: string;
  /** The keys under which the page looks for its tokens. */
  tokenStorageKey: string;
  refreshTokenStorageKey: string;
  storage: Pick<DesktopAuthStorage, "setItems">;
  signal?: AbortSignal | null;
}

/**
 * Signs the user in through the system's browser and stores the tokens. Waits for the browser as long as it takes;
 * until the control plane has given the tokens, the token store stays as it was.
 */
export async function signInWithDesktopBrowser(
  signIn: DesktopBrowserSignIn,
): Promise<{ token: string; refreshToken: string | null }> {
  const { openExternal, provider = "google", refreshTokenStorageKey, signal, storage, tokenStorageKey } = signIn;
  throwIfSignalAborted(signal);
  const callback = await startCallbackServer();
  try {
    throwIfSignalAborted(signal);
    const started = await post("/auth/signin/start", { provider, redirect_to: callback.redirectUri });
    const redirect = started("redirect");
    const verifier = started("verifier");
    if (!redirect || !verifier) throw new Error("Control plane sign-in failed to start.");

    await untilCanceled(openExternal(redirect), signal);
    const code = await untilCanceled(callback.outcome, signal);

    const finished = await post("/auth/signin/finish", { code, verifier }, [code, verifier]);
    const token = finished("token");
    const refreshToken = finished("refresh_token") || null;
    if (!token) throw new Error("Control plane sign-in failed to complete.");

    // If there is no new refresh token, the one of the earlier sign-in is removed.
    await storage.setItems({ [tokenStorageKey]: token, [refreshTokenStorageKey]: refreshToken });
    return { token, refreshToken };
  } finally {
    await callback.close();
  }

  async function post(path: string, body: Record<string, string>, secrets: string[] = []) {
    const answer = await postSignInStep({ baseUrl: signIn.baseUrl, path, body, secrets, signal });
    throwIfSignalAborted(signal);
    return answer;
  }
}
