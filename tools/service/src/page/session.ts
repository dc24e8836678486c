import { clientMethod } from "./client-objects.ts";

export interface Peers {
  backend: string;
  controlPlane: string;
}

export interface Session {
  /** A token that is still good for a while, or null when nobody is signed in. */
  accessToken(): Promise<string | null>;
  signIn(): Promise<void>;
  signOut(): Promise<void>;
  /** Ends a sign-in that came back to this page; true when it did. */
  completeReturn(url: URL): Promise<boolean>;
}

const RENEW_BEFORE_MS = 90_000;
const RETRY_MS = 3_000;

/** The page's login. Inside the desktop client its tokens lie in the client's store, else in the browser's. */
export function createSession({ backend, controlPlane }: Peers): Session {
  const namespace = backend.replaceAll(/[^A-Za-z0-9]/g, "");
  const tokenKey = `__convexAuthJWT_${namespace}`;
  const refreshKey = `__convexAuthRefreshToken_${namespace}`;
  const store = {
    get: async (key: string) =>
      ((await clientMethod("desktopAuth.getTokenStorageItem")?.(key)) ?? localStorage.getItem(key)) as string | null,
    set: async (key: string, value: string) => {
      const set = clientMethod("desktopAuth.setTokenStorageItem");
      if (set) await set(key, value);
      else localStorage.setItem(key, value);
    },
    remove: async (key: string) => {
      await clientMethod("desktopAuth.removeTokenStorageItem")?.(key);
      localStorage.removeItem(key);
    },
  };

  return {
    accessToken,
    async signIn() {
      const signInWithBrowser = clientMethod("desktopAuth.signInWithBrowser");
      if (signInWithBrowser) {
        await signInWithBrowser({
          controlPlaneUrl: controlPlane,
          tokenStorageKey: tokenKey,
          refreshTokenStorageKey: refreshKey,
        });
        return;
      }
      const { status, body } = await post("/auth/signin/start", {
        provider: "google",
        redirect_to: `${location.origin}/auth/app/callback`,
      });
      if (status !== 200) throw new Error("The sign-in could not be started.");
      sessionStorage.setItem("verifier", String(body.verifier));
      location.assign(String(body.redirect));
    },
    signOut: forget,
    async completeReturn({ pathname, searchParams }) {
      if (pathname !== "/auth/app/callback") return false;
      const code = searchParams.get("code");
      const verifier = sessionStorage.getItem("verifier");
      sessionStorage.removeItem("verifier");
      if (code && verifier) {
        const { status, body } = await post("/auth/signin/finish", { code, verifier });
        if (status === 200) await keep(body);
      }
      return true;
    },
  };

  async function accessToken(): Promise<string | null> {
    const token = await store.get(tokenKey);
    if (token && expiresAt(token) > Date.now() + RENEW_BEFORE_MS) return token;
    const refreshToken = await store.get(refreshKey);
    if (!refreshToken) return token;
    const answer = await post("/auth/refresh", { refresh_token: refreshToken }).catch(() => null);
    if (answer?.status === 200) return keep(answer.body);
    // The client shares these tokens and may have renewed them meanwhile.
    const isStale = (await store.get(refreshKey)) !== refreshToken;
    if (!isStale && answer?.body.error === "invalid_refresh_token") {
      await forget();
      return null;
    }
    // Without an answer the session may still be good: null would end it.
    if (!isStale) await new Promise((resolve) => setTimeout(resolve, RETRY_MS));
    return accessToken();
  }

  async function keep(body: Record<string, unknown>): Promise<string> {
    await store.set(tokenKey, String(body.token));
    if (typeof body.refresh_token === "string") await store.set(refreshKey, body.refresh_token);
    return String(body.token);
  }

  async function forget(): Promise<void> {
    await store.remove(tokenKey);
    await store.remove(refreshKey);
  }

  async function post(path: string, body: object): Promise<{ status: number; body: Record<string, unknown> }> {
    const response = await fetch(controlPlane + path, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });
    return { status: response.status, body: await response.json().catch(() => ({})) };
  }
}

function expiresAt(token: string): number {
  const payload = token.split(".")[1]?.replaceAll("-", "+").replaceAll("_", "/") ?? "";
  return JSON.parse(atob(payload)).exp * 1000;
}
