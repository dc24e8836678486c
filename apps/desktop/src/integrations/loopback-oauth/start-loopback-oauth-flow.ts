import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import type { DesktopLoopbackOauthProvider } from "./desktop-loopback-oauth-provider.ts";
import { judgeLoopbackCallback, type LoopbackOauthCallbackResult } from "./judge-loopback-callback.ts";
import { LoopbackOauthError, type LoopbackOauthErrorCode } from "./loopback-oauth-error.ts";

const LOOPBACK_OAUTH_CALLBACK_HOST = "127.0.0.1";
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

export interface LoopbackOauthFlowOptions {
  onClose(): void;
  provider: Pick<DesktopLoopbackOauthProvider, "errorName" | "logTag" | "messages" | "pages">;
  timeoutMs: number;
}

export interface LoopbackOauthFlow {
  readonly flowId: string;
  readonly redirectUri: string;
  /** Why it is closed; null while it is open. */
  readonly failure: LoopbackOauthError | null;
  /** Waits for the browser to bring this state. Fails with what closes the flow before. */
  awaitCallback(state: string): Promise<LoopbackOauthCallbackResult>;
  /** Frees the port. Only the first reason counts. */
  close(reason?: LoopbackOauthErrorCode): Promise<void>;
  log(stage: string, status: string, errorCode?: LoopbackOauthErrorCode): void;
}

/** One sign-in's listener on this computer, to which the browser comes back. */
export async function startLoopbackOauthFlow({
  onClose,
  provider,
  timeoutMs,
}: LoopbackOauthFlowOptions): Promise<LoopbackOauthFlow> {
  const flowId = randomUUID();
  const callback = Promise.withResolvers<LoopbackOauthCallbackResult>();
  // It may fail before anyone waits for it.
  callback.promise.catch(() => {});
  let expectedState: string | null = null;
  let isTerminal = false;
  let failure: LoopbackOauthError | null = null;
  let closed: Promise<void> | null = null;

  const server = createServer(answer).listen(0, LOOPBACK_OAUTH_CALLBACK_HOST);
  await once(server, "listening").catch((cause: unknown) => {
    throw new LoopbackOauthError(provider, "listener_unavailable", cause);
  });
  const { port } = server.address() as AddressInfo;
  const redirectUri = `http://${LOOPBACK_OAUTH_CALLBACK_HOST}:${port}${LOOPBACK_OAUTH_CALLBACK_PATH}`;
  const timer = setTimeout(() => {
    log("callback", "error", "callback_timeout");
    void close("callback_timeout");
  }, timeoutMs).unref();
  server.on("error", (cause) => {
    log("listener", "error", "listener_unavailable");
    void close("listener_unavailable", cause);
  });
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
      return callback.promise;
    },
    close,
    log,
  };

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const { outcome, status } = isTerminal
      ? { status: 410 }
      : judgeLoopbackCallback(request, { expectedState, redirectUri });
    const { complete, incomplete, rejected } = provider.pages;
    if (!outcome) {
      log("callback", "rejected", "callback_invalid");
      send(response, status, rejected);
      return;
    }
    isTerminal = true;
    if (outcome === "malformed") {
      log("callback", "error", "callback_invalid");
      response.once("close", () => callback.reject(new LoopbackOauthError(provider, "callback_invalid")));
      send(response, status, rejected);
      return;
    }
    log("callback", outcome.kind === "code" ? "accepted" : "denied");
    // The browser has its page before the port closes.
    response.once("close", () => callback.resolve(outcome));
    send(response, status, outcome.kind === "code" ? complete : incomplete);
  }

  function close(reason: LoopbackOauthErrorCode = "flow_unavailable", cause?: unknown): Promise<void> {
    closed ??= stop(reason, cause);
    return closed;
  }

  async function stop(reason: LoopbackOauthErrorCode, cause: unknown): Promise<void> {
    isTerminal = true;
    clearTimeout(timer);
    failure = new LoopbackOauthError(provider, reason, cause);
    callback.reject(failure);
    onClose();
    await closeHttpServer(server);
    log("listener", "closed");
  }

  function log(stage: string, status: string, errorCode?: LoopbackOauthErrorCode): void {
    const write = status === "error" || status === "rejected" ? console.warn : console.info;
    write(provider.logTag, { flowId, stage, status, ...(errorCode && { errorCode }) });
  }
}

function send(response: ServerResponse, status: number, page: string): void {
  response.sendDate = false;
  response.statusCode = status;
  response.setHeaders(new Map(Object.entries(HEADERS)));
  response.end(page);
}
