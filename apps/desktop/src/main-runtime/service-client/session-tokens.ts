import { LOG_TAG } from "../../foundation/log-tag.ts";
import type { DesktopAuthStorage } from "../../sign-in/auth-storage.ts";
import { isInvalidRefreshTokenError } from "../../sign-in/invalid-refresh-token.ts";
import { isAccessTokenDue, isAccessTokenExpired } from "./access-token.ts";
import {
  buildConvexAuthStorageKey,
  CONVEX_AUTH_JWT_STORAGE_KEY,
  CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY,
} from "./account-namespace.ts";
import type { ControlPlaneRequests } from "./control-plane-requests.ts";

export interface SessionTokens {
  /**
   * A namespace's access token, renewed when due. Null means that there is no session; a session that can't be renewed
   * right now is a failure instead, which passes.
   */
  load(namespace: string): Promise<string | null>;
  /** The access token as it lies in the store, or an empty text. */
  readStored(namespace: string): Promise<string>;
}

export function createSessionTokens({
  refreshSession,
  storage,
}: Pick<ControlPlaneRequests, "refreshSession"> & {
  storage: Pick<DesktopAuthStorage, "getItem" | "setItems">;
}): SessionTokens {
  /** One renewal for each refresh token: the control plane may refuse a token that it has seen before. */
  const renewals = new Map<string, Promise<string | null>>();
  let writes = 0;

  return { load, readStored: (namespace) => read(CONVEX_AUTH_JWT_STORAGE_KEY, namespace) };

  async function load(namespace: string): Promise<string | null> {
    const token = await read(CONVEX_AUTH_JWT_STORAGE_KEY, namespace);
    if (token && !isAccessTokenDue(token)) return token;
    if (token) {
      const refreshToken = await readRefreshToken(namespace);
      if (!refreshToken) return token;
      try {
        const renewed = await renew(namespace, refreshToken);
        if (renewed) return renewed;
      } catch (error) {
        if (isAccessTokenExpired(token)) throw error;
        return token;
      }
    }
    // Also after a refusal: the page may have stored a newer session meanwhile.
    const refreshToken = await readRefreshToken(namespace);
    return refreshToken ? renew(namespace, refreshToken) : null;
  }

  function renew(namespace: string, refreshToken: string): Promise<string | null> {
    const key = JSON.stringify([namespace, refreshToken]);
    let renewal = renewals.get(key);
    if (!renewal) {
      renewal = requestRenewal(namespace, refreshToken).finally(() => renewals.delete(key));
      renewals.set(key, renewal);
    }
    return renewal;
  }

  /** The new access token, or null when the refresh token was refused. */
  async function requestRenewal(namespace: string, refreshToken: string): Promise<string | null> {
    try {
      const session = await refreshSession(refreshToken);
      // The page has signed out, or in again, while the request was under way: its word counts.
      if ((await read(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace)) !== refreshToken) {
        return (await read(CONVEX_AUTH_JWT_STORAGE_KEY, namespace)) || null;
      }
      await writeTokens(namespace, session.token, session.refreshToken ?? refreshToken);
      return session.token;
    } catch (error) {
      if (!isInvalidRefreshTokenError(error)) throw error;
      await discardInvalidRefreshToken(namespace, refreshToken);
      return null;
    }
  }

  async function discardInvalidRefreshToken(namespace: string, refreshToken: string): Promise<void> {
    if ((await read(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace)) !== refreshToken) {
      console.warn(LOG_TAG, "control-plane-refresh-token-invalid-superseded");
      return;
    }
    await writeTokens(namespace, null, null);
    console.warn(LOG_TAG, "control-plane-refresh-token-invalid-session-cleared");
  }

  async function writeTokens(namespace: string, token: string | null, refreshToken: string | null): Promise<void> {
    await storage.setItems({
      [buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, namespace)]: token,
      [buildConvexAuthStorageKey(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace)]: refreshToken,
    });
    writes++;
  }

  /** Never a token that a renewal has replaced while the store was being read. */
  async function readRefreshToken(namespace: string): Promise<string> {
    const writesBefore = writes;
    const refreshToken = await read(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace);
    return writesBefore === writes ? refreshToken : readRefreshToken(namespace);
  }

  async function read(stem: string, namespace: string): Promise<string> {
    return (await storage.getItem(buildConvexAuthStorageKey(stem, namespace)))?.trim() ?? "";
  }
}
