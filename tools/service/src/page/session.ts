import { createAccounts, readClaims, tokenKeys } from "./accounts.ts";
import { client } from "./client.ts";
import { tokenStore } from "./token-store.ts";

export interface Peers {
  backend: string;
  controlPlane: string;
}

const RENEW_BEFORE_MS = 90_000;
const RETRY_MS = 3_000;
const PATIENCE_MS = 5_000;
/** How long a request may take: even a late response may have the only tokens that are still valid. */
const ANSWER_LIMIT_MS = 120_000;

export type Session = ReturnType<typeof createSession>;

/** Who uses this page: the active one of the accounts that are signed in here. */
export function createSession({ backend, controlPlane }: Peers) {
  const accounts = createAccounts(backend);
  let signOuts = 0;
  return {
    accessToken,
    listAccounts: accounts.list,
    switchAccount: accounts.activate,
    signIn,
    signOut,
    completeReturn,
  };

  /** A token that is good for a while yet, or null when nobody is signed in. Calls `onSilence` when that takes long. */
  async function accessToken(onSilence: () => void): Promise<string | null> {
    const signOutsBefore = signOuts;
    const namespace = await accounts.readActive();
    const keys = tokenKeys(namespace);
    const token = await tokenStore.get(keys.access);
    if (token && readClaims(token).exp * 1000 > Date.now() + RENEW_BEFORE_MS) return token;
    const refreshToken = await tokenStore.get(keys.refresh);
    if (!refreshToken) return token;
    const silence = setTimeout(onSilence, PATIENCE_MS);
    const answer = await post("/auth/refresh", { refresh_token: refreshToken }).catch(() => null);
    clearTimeout(silence);
    if (!answer || answer.status >= 500) onSilence();
    if (signOutsBefore !== signOuts) return accessToken(onSilence);
    if (answer?.status === 200) return keep(namespace, answer.body);
    // Returning null would end the session, which may still be valid: there was no answer, or the client has renewed
    // the same tokens and is about to store the new ones. So this waits, and looks again.
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    const isRefused = answer?.body.error === "invalid_refresh_token";
    if (isRefused && (await tokenStore.get(keys.refresh)) === refreshToken) await forget(namespace);
    return accessToken(onSilence);
  }

  /** Signs one more account in and makes it the active one. In an ordinary browser, the sign-in replaces this page. */
  async function signIn(beforeChange: () => Promise<unknown>): Promise<void> {
    if (client.desktopAuth) {
      const namespace = await accounts.findEmpty();
      const { access, refresh } = tokenKeys(namespace);
      await client.desktopAuth.signInWithBrowser({
        controlPlaneUrl: controlPlane,
        tokenStorageKey: access,
        refreshTokenStorageKey: refresh,
      });
      await beforeChange();
      await activateNew(namespace);
      return;
    }
    const { status, body } = await post("/auth/signin/start", {
      provider: "google",
      redirect_to: `${location.origin}/auth/app/callback`,
    });
    if (status !== 200) throw new Error("The sign-in could not be started.");
    sessionStorage.setItem("verifier", String(body.verifier));
    location.assign(String(body.redirect));
  }

  /** Completes a sign-in that was begun before this page opened. True if this page is the sign-in's return address. */
  async function completeReturn({ pathname, searchParams }: URL): Promise<boolean> {
    const arrived = await accounts.findArrived();
    if (arrived) await activateNew(arrived);
    if (pathname !== "/auth/app/callback") return false;
    const code = searchParams.get("code");
    const verifier = sessionStorage.getItem("verifier");
    sessionStorage.removeItem("verifier");
    if (code && verifier) {
      const { status, body } = await post("/auth/signin/finish", { code, verifier });
      if (status === 200) {
        const namespace = await accounts.findEmpty();
        await keep(namespace, body);
        await activateNew(namespace);
      }
    }
    return true;
  }

  async function signOut(): Promise<void> {
    signOuts++;
    await forget(await accounts.readActive());
  }

  async function activateNew(namespace: string): Promise<void> {
    await accounts.activate(namespace);
    const all = await accounts.list();
    const own = all.find((account) => account.namespace === namespace);
    // A person who signs in again needs no second entry.
    for (const other of all) if (other !== own && other.userId === own?.userId) await forget(other.namespace);
  }

  async function keep(namespace: string, body: Record<string, unknown>): Promise<string> {
    const { access, refresh } = tokenKeys(namespace);
    await tokenStore.set(access, String(body.token));
    if (typeof body.refresh_token === "string") await tokenStore.set(refresh, body.refresh_token);
    return String(body.token);
  }

  async function forget(namespace: string): Promise<void> {
    const { access, refresh } = tokenKeys(namespace);
    // Removes both at once: if the page closed in between, the next one would sign in again with the refresh token.
    await Promise.all([tokenStore.remove(access), tokenStore.remove(refresh)]);
  }

  async function post(path: string, body: object): Promise<{ status: number; body: Record<string, unknown> }> {
    const response = await fetch(controlPlane + path, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
      signal: AbortSignal.timeout(ANSWER_LIMIT_MS),
    });
    return { status: response.status, body: await response.json().catch(() => ({})) };
  }
}
