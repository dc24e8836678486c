import type { authorizeMcpOAuth, McpOAuthReceipt } from "./authorize-mcp-oauth.ts";
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";
import { readMcpAuthorizationRequest, readMcpAuthorizationStart } from "./read-mcp-authorization.ts";

const LOG_TAG = "[desktop-mcp-oauth]";

export interface DesktopMcpOauthDeps {
  authorize?: typeof authorizeMcpOAuth;
  controlPlaneClient: {
    startMcpAuthorization(request: { connectionId: string; agent: string }): Promise<unknown>;
    completeMcpAuthorization(request: ServiceAttempt & { grant: object }): Promise<unknown>;
    cancelMcpAuthorization(request: ServiceAttempt): Promise<unknown>;
  };
  openExternalUrl(url: string): Promise<unknown>;
}

/** Identifies an attempt in the service. */
interface ServiceAttempt {
  bindingId: string;
  attemptNonce: string;
}

interface Attempt {
  canceling: AbortController;
  /** Resolves to the attempt that the service has started, or to null if there is none to cancel. */
  started: PromiseWithResolvers<ServiceAttempt | null>;
}

/** Signs agents in to the account's MCP servers. A new request replaces a running one for the same agent and server. */
export function createDesktopMcpOauth({
  authorize = authorizeWithLibrary,
  controlPlaneClient: { cancelMcpAuthorization, completeMcpAuthorization, startMcpAuthorization },
  openExternalUrl,
}: DesktopMcpOauthDeps) {
  const attempts = new Map<string, Attempt>();
  return {
    async authorize(request: unknown): Promise<McpOAuthReceipt> {
      const { agent, connectionId, key } = readMcpAuthorizationRequest(request);
      const replaced = attempts.get(key);
      const attempt: Attempt = { canceling: new AbortController(), started: Promise.withResolvers() };
      // Stored before the service knows of the attempt, so that a second click finds it.
      attempts.set(key, attempt);
      const { signal } = attempt.canceling;
      try {
        if (replaced) await cancelAttempt(replaced);
        throwIfCanceled(signal);
        const answer = await startMcpAuthorization({ connectionId, agent });
        const { attemptNonce, bindingId, serverName, serverUrl } = readMcpAuthorizationStart(answer, agent);
        attempt.started.resolve({ bindingId, attemptNonce });
        throwIfCanceled(signal);
        return await authorize({
          agent,
          log: (event) => console.info(LOG_TAG, event),
          openAuthorizationUrl: openExternalUrl,
          serverName,
          serverUrl,
          signal,
          async uploadGrant(grant) {
            await completeMcpAuthorization({ bindingId, attemptNonce, grant });
            // The sign-in is complete, so there is nothing left to cancel.
            forget(key, attempt);
          },
        });
      } catch (error) {
        attempt.started.resolve(null);
        // If another call has canceled or replaced the attempt, that call also cancels it in the service.
        if (forget(key, attempt)) await cancelAttempt(attempt).catch(() => {});
        throw error;
      }
    },

    /** False when there is nothing to cancel. */
    async cancel(request: unknown): Promise<boolean> {
      const { key } = readMcpAuthorizationRequest(request);
      const attempt = attempts.get(key);
      if (!attempt) return false;
      attempts.delete(key);
      await cancelAttempt(attempt);
      return true;
    },

    /** Ends all attempts. */
    close() {
      for (const { canceling } of attempts.values()) canceling.abort();
    },
  };

  /** Returns false if another request has already canceled or replaced the attempt. */
  function forget(key: string, attempt: Attempt): boolean {
    return attempts.get(key) === attempt && attempts.delete(key);
  }

  async function cancelAttempt({ canceling, started }: Attempt): Promise<void> {
    canceling.abort();
    const attempt = await started.promise;
    if (attempt) await cancelMcpAuthorization(attempt);
  }
}

function throwIfCanceled({ aborted }: AbortSignal): void {
  if (aborted) throw new McpOAuthCompanionError("canceled");
}

/** Loads the library only when it is needed: it is large, and few starts of the client use it. */
const authorizeWithLibrary: typeof authorizeMcpOAuth = async (options) => {
  const { authorizeMcpOAuth } = await import("./authorize-mcp-oauth.ts");
  return authorizeMcpOAuth(options);
};
