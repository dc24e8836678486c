import { randomUUID } from "node:crypto";
import {
  type CallbackAnswer,
  type CallbackVisit,
  startCallbackListener,
} from "../../sign-in/start-callback-listener.ts";
import type { DesktopLoopbackOauthProvider } from "./desktop-loopback-oauth-provider.ts";
import { judgeLoopbackCallback, type LoopbackOauthCallbackResult } from "./judge-loopback-callback.ts";
import { LoopbackOauthError, type LoopbackOauthErrorCode } from "./loopback-oauth-error.ts";

const LOOPBACK_OAUTH_CALLBACK_PATH = "/oauth/callback";

const HEADERS = {
  "cache-control": "no-store, max-age=0",
  "content-security-policy":
    "default-src 'none'; style-src 'unsafe-inline'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
  "content-type": "text/html; charset=utf-8",
  "cross-origin-resource-policy": "same-origin",
  pragma: "no-cache",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
  connection: "close",
};

export interface LoopbackOauthFlow {
  readonly flowId: string;
  readonly redirectUri: string;
  /** Why the flow was closed; null while it is open. */
  readonly failure: LoopbackOauthError | null;
  /** Waits until the browser comes back with this state. If the flow is closed before, rejects with the reason. */
  awaitCallback(state: string): Promise<LoopbackOauthCallbackResult>;
  /** Frees the port. Only the first reason counts. */
  close(reason?: LoopbackOauthErrorCode): Promise<void>;
  log(stage: string, status: string, errorCode?: LoopbackOauthErrorCode): void;
}

/** One sign-in's listener on this computer, to which the browser comes back. */
export async function startLoopbackOauthFlow(
  provider: Pick<DesktopLoopbackOauthProvider, "errorName" | "logTag" | "messages" | "pages">,
  timeoutMs: number,
): Promise<LoopbackOauthFlow> {
  const flowId = randomUUID();
  let expectedState: string | null = null;
  let failure: LoopbackOauthError | null = null;

  const listener = await startCallbackListener({
    answer,
    onClosed: () => log("listener", "closed"),
    onError(cause) {
      log("listener", "error", "listener_unavailable");
      return fail("listener_unavailable", cause);
    },
    path: LOOPBACK_OAUTH_CALLBACK_PATH,
    timeLimit: {
      ms: timeoutMs,
      createError() {
        log("callback", "error", "callback_timeout");
        return fail("callback_timeout");
      },
    },
  }).catch((cause: unknown) => {
    throw new LoopbackOauthError(provider, "listener_unavailable", cause);
  });
  const { redirectUri } = listener;
  log("listener", "ready");
  return {
    flowId,
    redirectUri,
    get failure() {
      return failure;
    },
    awaitCallback(state) {
      expectedState = state;
      log("callback", "armed");
      return listener.outcome;
    },
    close: (reason = "flow_unavailable") => listener.close(fail(reason)),
    log,
  };

  function answer({ isLate, request }: CallbackVisit): CallbackAnswer<LoopbackOauthCallbackResult> {
    const { outcome, status } = isLate
      ? { status: 410 }
      : judgeLoopbackCallback(request, { expectedState, redirectUri });
    const { complete, incomplete, rejected } = provider.pages;
    if (!outcome) {
      log("callback", "rejected", "callback_invalid");
      return { status, headers: HEADERS, body: rejected };
    }
    if (outcome === "malformed") {
      log("callback", "error", "callback_invalid");
      const error = new LoopbackOauthError(provider, "callback_invalid");
      return { status, headers: HEADERS, body: rejected, outcome: error };
    }
    const isGranted = outcome.kind === "code";
    log("callback", isGranted ? "accepted" : "denied");
    return { status, headers: HEADERS, body: isGranted ? complete : incomplete, outcome };
  }

  function fail(reason: LoopbackOauthErrorCode, cause?: unknown): LoopbackOauthError {
    failure ??= new LoopbackOauthError(provider, reason, cause);
    return failure;
  }

  function log(stage: string, status: string, errorCode?: LoopbackOauthErrorCode): void {
    const write = status === "error" || status === "rejected" ? console.warn : console.info;
    write(provider.logTag, { flowId, stage, status, ...(errorCode && { errorCode }) });
  }
}
