import { delay, within, withTimeout } from "@orvane/forgebay-core/time-limit";
import type { DesktopAuthStorage } from "../sign-in/auth-storage.ts";
import { isInvalidRefreshTokenError } from "../sign-in/invalid-refresh-token.ts";
import { isAccessTokenExpired, readAccessTokenUserId, shouldRefreshToken } from "./access-token.ts";
import {
  buildConvexAuthStorageKey,
  CONVEX_AUTH_JWT_STORAGE_KEY,
  CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY,
} from "./account-namespace.ts";
import type { ControlPlaneRequests } from "./control-plane-requests.ts";
import { LOG_TAG } from "./log-tag.ts";

/** How long to wait for the page's new tokens: after the computer's sleep, page and client renew at the same time. */
const PAGE_RENEWAL_MS = 10_000;
const LOOK_MS = 500;
const RENEWAL_TIMEOUT_MS = 15_000;
const TIMEOUT_MESSAGE = `Control plane refresh timed out after ${RENEWAL_TIMEOUT_MS}ms.`;

export interface SessionTokens {
  /**
   * A namespace's access token. It is renewed when due, or when the service has just refused it, since this computer's
   * clock may be wrong. Null means that there is no session. Fails if the token is no longer usable and can't be
   * renewed right now.
   */
  load(namespace: string, refusedToken?: string | null): Promise<string | null>;
  /**
   * Reads an entry of the token store for the page, which renews the session, too. For a refresh token, first waits a
   * while for running renewals: with a token that they use up, the page would lose the session.
   */
  readForPage(key: string): Promise<string | null>;
  /** The access token as it lies in the store, or an empty text. */
  readStored(namespace: string): Promise<string>;
  /** Ends the session on this computer. */
  forget(namespace: string): Promise<void>;
}

export function createSessionTokens({
  refreshSession,
  storage,
}: Pick<ControlPlaneRequests, "refreshSession"> & {
  storage: Pick<DesktopAuthStorage, "getItem" | "setItems">;
}): SessionTokens {
  /** One renewal for each refresh token: the control plane may refuse a token that it has seen before. */
  const renewals = new Map<string, Promise<string | null>>();
  /** Renewals under way at the control plane, also when nobody waits for them any more. */
  const requests = new Set<Promise<string | null>>();
  let writes = 0;
  /**
   * The last new token that already looked due for renewal, since this computer's clock is ahead. Used until the
   * service refuses it.
   */
  let untimedToken: string | null = null;

  return { load, readForPage, readStored, forget };

  async function load(namespace: string, refusedToken: string | null = null): Promise<string | null> {
    const token = await readStored(namespace);
    const isRefused = token === refusedToken;
    if (token && !isRefused && (token === untimedToken || !shouldRefreshToken(token))) return token;
    const refreshToken = await readRefreshToken(namespace);
    if (!refreshToken.trim()) return token || null;
    const renewed = await renew(namespace, refreshToken).catch((error: unknown) => {
      if (token && !isRefused && !isAccessTokenExpired(token)) return token;
      throw error;
    });
    // If the page has signed in or out meanwhile, what the store holds now is valid.
    return renewed ?? load(namespace, refusedToken);
  }

  async function readForPage(key: string): Promise<string | null> {
    if (key.startsWith(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY)) {
      await within(Promise.allSettled(requests), RENEWAL_TIMEOUT_MS);
    }
    return storage.getItem(key);
  }

  function renew(namespace: string, refreshToken: string): Promise<string | null> {
    const key = JSON.stringify([namespace, refreshToken]);
    let renewal = renewals.get(key);
    if (!renewal) {
      // After the timeout, the request goes on: it may have used up the refresh token, and only its answer has the new
      // one.
      renewal = withTimeout(requestRenewal(namespace, refreshToken), RENEWAL_TIMEOUT_MS, TIMEOUT_MESSAGE);
      renewal = renewal.finally(() => renewals.delete(key));
      renewals.set(key, renewal);
    }
    return renewal;
  }

  /** The new access token, or null when the store no longer holds the session that was to be renewed. */
  async function requestRenewal(namespace: string, refreshToken: string): Promise<string | null> {
    const request = askForTokens(namespace, refreshToken);
    requests.add(request);
    try {
      return await request;
    } catch (error) {
      if (!isInvalidRefreshTokenError(error)) throw error;
      await discardInvalidRefreshToken(namespace, refreshToken);
      return null;
    } finally {
      requests.delete(request);
    }
  }

  async function askForTokens(namespace: string, refreshToken: string): Promise<string | null> {
    const session = await refreshSession(refreshToken.trim());
    if (
      isOfAnotherUser(session.token, await readStored(namespace)) &&
      refreshToken === (await readRefreshToken(namespace))
    ) {
      throw new Error("The control plane answered with another user's session.");
    }
    const newRefreshToken = session.refreshToken ?? refreshToken;
    const isStored = await replaceTokens(namespace, refreshToken, session.token, newRefreshToken);
    if (shouldRefreshToken(session.token)) untimedToken = session.token;
    return isStored ? session.token : null;
  }

  /**
   * The page renews the session too, and the refresh token may be refused because the page has used it up. So this
   * waits for the page's new tokens before it ends the session.
   */
  async function discardInvalidRefreshToken(namespace: string, refreshToken: string): Promise<void> {
    await Promise.allSettled(requests);
    for (let waitedMs = 0; waitedMs < PAGE_RENEWAL_MS; waitedMs += LOOK_MS) {
      if ((await readRefreshToken(namespace)) !== refreshToken) break;
      await delay(LOOK_MS);
    }
    const isCleared = await replaceTokens(namespace, refreshToken, null, null);
    console.warn(
      LOG_TAG,
      isCleared
        ? "control-plane-refresh-token-invalid-session-cleared"
        : "control-plane-refresh-token-invalid-superseded",
    );
  }

  /** Returns false, and changes nothing, when the session has got another refresh token meanwhile. */
  async function replaceTokens(
    namespace: string,
    refreshToken: string,
    newToken: string | null,
    newRefreshToken: string | null,
  ): Promise<boolean> {
    const refreshKey = buildConvexAuthStorageKey(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace);
    const isReplaced = await storage.setItems(
      {
        [buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, namespace)]: newToken,
        [refreshKey]: newRefreshToken,
      },
      { [refreshKey]: refreshToken },
    );
    writes++;
    return isReplaced;
  }

  /** Never returns a token that a renewal has replaced while the store was being read. */
  async function readRefreshToken(namespace: string): Promise<string> {
    const writesBefore = writes;
    const refreshToken = await read(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace);
    return writesBefore === writes ? refreshToken : readRefreshToken(namespace);
  }

  async function forget(namespace: string): Promise<void> {
    await storage.setItems({
      [buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, namespace)]: null,
      [buildConvexAuthStorageKey(CONVEX_AUTH_REFRESH_TOKEN_STORAGE_KEY, namespace)]: null,
    });
  }

  async function readStored(namespace: string): Promise<string> {
    return (await read(CONVEX_AUTH_JWT_STORAGE_KEY, namespace)).trim();
  }

  async function read(stem: string, namespace: string): Promise<string> {
    return (await storage.getItem(buildConvexAuthStorageKey(stem, namespace))) ?? "";
  }
}

function isOfAnotherUser(renewedToken: string, token: string): boolean {
  const [userId, earlierUserId] = [renewedToken, token].map(readAccessTokenUserId);
  return Boolean(userId && earlierUserId) && userId !== earlierUserId;
}
