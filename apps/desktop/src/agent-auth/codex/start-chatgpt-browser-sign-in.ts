import { timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { createPkceChallenge, createRandomText } from "../../sign-in/pkce.ts";
import { type CallbackPage, sendCallbackPage } from "../../sign-in/send-callback-page.ts";
import { ChatGptBrowserSignInError, type ChatGptBrowserSignInErrorCode } from "./chatgpt-browser-sign-in-error.ts";
import {
  CODEX_BROWSER_AUTHORIZE_EXTRA_PARAMS,
  CODEX_BROWSER_CALLBACK_HOST,
  CODEX_BROWSER_CALLBACK_PATH,
  CODEX_BROWSER_CALLBACK_PORTS,
  CODEX_BROWSER_SCOPE,
  CODEX_BROWSER_STATE_SUFFIXES,
  CODEX_OAUTH_AUTHORIZE_URL,
  CODEX_OAUTH_TOKEN_URL,
  MANAGED_CODEX_OAUTH_CLIENT_ID,
} from "./codex-oauth-params.ts";
import { exchangeCodexCode } from "./exchange-codex-code.ts";

const SIGN_IN_TIMEOUT_MS = 10 * 60_000;
const TOKEN_REQUEST_TIMEOUT_MS = 30_000;

export interface ChatGptBrowserSignInOptions {
  callbackPorts?: readonly number[];
  onEvent(event: ChatGptBrowserSignInEvent): void;
  /** Gets the text of Codex's "auth.json"; the browser hears how it went. */
  saveCredential(authJson: string): Promise<unknown>;
  signal?: AbortSignal | null;
  /** For the person in the browser. */
  timeoutMs?: number;
}

export interface ChatGptBrowserSignInEvent {
  attemptId: string;
  elapsedMs: number;
  errorCode: ChatGptBrowserSignInErrorCode | null;
  httpStatus: number | null;
  port: number;
  stage: "listening" | "callback_state_mismatch" | "callback_received" | "token_exchange_finished" | "failed" | "saved";
  url: string | null;
}

export interface ChatGptBrowserSignInAttempt {
  /** What the person has to open. */
  authorizeUrl: string;
  /** Settles when the credential is saved, or not, and the browser has its page. */
  completion: Promise<void>;
  /** Ends the attempt, unless it is saving already, and frees the port. */
  close(): Promise<void>;
}

type StopReason = "canceled" | "timed_out";

/** Signs a person in with their ChatGPT account as the Codex CLI does, without the CLI. */
export async function startChatGptBrowserSignIn({
  callbackPorts = CODEX_BROWSER_CALLBACK_PORTS,
  onEvent,
  saveCredential,
  signal,
  timeoutMs = SIGN_IN_TIMEOUT_MS,
}: ChatGptBrowserSignInOptions): Promise<ChatGptBrowserSignInAttempt> {
  if (signal?.aborted) throw new ChatGptBrowserSignInError("canceled");
  const attemptId = createRandomText(6);
  const startedAt = Date.now();
  const verifier = createRandomText(64);
  const state = createRandomText(32);
  const completion = Promise.withResolvers<void>();
  // It may fail before anyone waits for it.
  completion.promise.catch(() => {});
  const exchange = new AbortController();
  let stage: "waiting" | "exchanging" | "saving" | "responding" | "settled" = "waiting";
  let stopReason: StopReason | null = null;

  const server = createServer();
  const port = await listenOnFirstAvailablePort(server, callbackPorts);
  // A connection that can't be accepted is its browser's loss alone.
  server.on("error", () => {});
  const redirectUri = `http://${CODEX_BROWSER_CALLBACK_HOST}:${port}${CODEX_BROWSER_CALLBACK_PATH}`;
  if (signal?.aborted) {
    await closeHttpServer(server);
    throw new ChatGptBrowserSignInError("canceled");
  }
  server.on("request", (request, response) => void answer(request, response));
  const cancel = () => stop("canceled");
  signal?.addEventListener("abort", cancel, { once: true });
  const timer = setTimeout(() => stop("timed_out"), timeoutMs).unref();
  emit("listening");

  return {
    authorizeUrl: buildAuthorizeUrl({ challenge: createPkceChallenge(verifier), redirectUri, state }),
    completion: completion.promise,
    async close() {
      stop("canceled");
      await completion.promise.catch(() => {});
      await closeHttpServer(server);
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = URL.parse(request.url ?? "", redirectUri);
    if (url?.pathname !== CODEX_BROWSER_CALLBACK_PATH || !isPageVisit(request)) {
      sendCallbackPage(response, 404, {
        heading: "Page not found",
        message: "This address is only used to finish ChatGPT sign-in.",
      });
    } else if (stage !== "waiting") {
      sendCallbackPage(response, 409, {
        heading: "ChatGPT sign-in is already finishing",
        message: "Return to Orvane to see the result.",
      });
    } else if (!callbackStateMatches(url.searchParams.get("state") ?? "", state)) {
      emit("callback_state_mismatch");
      sendCallbackPage(response, 400, {
        heading: "This sign-in link is out of date",
        message: "Return to Orvane and start ChatGPT sign-in again.",
      });
    } else {
      // The person may close the tab long before there is an answer.
      const answered = new Promise((resolve) => response.once("close", resolve));
      emit("callback_received");
      const failure = await finish(url.searchParams).then(
        () => null,
        (error: ChatGptBrowserSignInError) => error,
      );
      stage = "responding";
      sendCallbackPage(response, 200, buildChatGptBrowserSignInResultPage(failure));
      await answered;
      settle(failure);
    }
  }

  /** Fails with nothing but the errors of this sign-in. */
  async function finish(callback: URLSearchParams): Promise<void> {
    if (callback.get("error")) throw new ChatGptBrowserSignInError("authorization_denied");
    const code = callback.get("code");
    if (!code) throw new ChatGptBrowserSignInError("callback_missing_code");

    clearTimeout(timer);
    stage = "exchanging";
    const authJson = await exchangeInTime(code);
    stage = "saving";
    await saveCredential(authJson).catch((error: unknown) => {
      throw new ChatGptBrowserSignInError("credential_save_failed", error);
    });
  }

  async function exchangeInTime(code: string): Promise<string> {
    const requestTimer = setTimeout(() => exchange.abort(), TOKEN_REQUEST_TIMEOUT_MS);
    const authJson = await exchangeCodexCode({
      code,
      onAnswer: (httpStatus) => emit("token_exchange_finished", { httpStatus, url: CODEX_OAUTH_TOKEN_URL }),
      redirectUri,
      signal: exchange.signal,
      verifier,
    })
      .catch((error: unknown) => {
        throw stopReason ? new ChatGptBrowserSignInError(stopReason, error) : error;
      })
      .finally(() => clearTimeout(requestTimer));
    if (stopReason) throw new ChatGptBrowserSignInError(stopReason);
    return authJson;
  }

  /** Too late once the credential is being saved. */
  function stop(reason: StopReason): void {
    if (stage === "waiting") settle(new ChatGptBrowserSignInError(reason));
    if (stage !== "exchanging") return;
    stopReason ??= reason;
    exchange.abort();
  }

  function settle(failure: ChatGptBrowserSignInError | null): void {
    stage = "settled";
    clearTimeout(timer);
    signal?.removeEventListener("abort", cancel);
    emit(failure ? "failed" : "saved", { errorCode: failure?.code });
    if (failure) completion.reject(failure);
    else completion.resolve();
    void closeHttpServer(server);
  }

  function emit(
    step: ChatGptBrowserSignInEvent["stage"],
    { errorCode = null, httpStatus = null, url = null }: Partial<ChatGptBrowserSignInEvent> = {},
  ): void {
    onEvent({ attemptId, elapsedMs: Date.now() - startedAt, errorCode, httpStatus, port, stage: step, url });
  }
}

async function listenOnFirstAvailablePort(server: Server, ports: readonly number[]): Promise<number> {
  for (const port of ports) {
    try {
      server.listen(port, CODEX_BROWSER_CALLBACK_HOST);
      await once(server, "listening");
      return (server.address() as AddressInfo).port;
    } catch (error) {
      if (!["EACCES", "EADDRINUSE"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
    }
  }
  throw new ChatGptBrowserSignInError("callback_port_unavailable");
}

function buildAuthorizeUrl(attempt: { challenge: string; redirectUri: string; state: string }): string {
  const url = new URL(CODEX_OAUTH_AUTHORIZE_URL);
  url.search = new URLSearchParams({
    response_type: "code",
    client_id: MANAGED_CODEX_OAUTH_CLIENT_ID,
    redirect_uri: attempt.redirectUri,
    code_challenge: attempt.challenge,
    code_challenge_method: "S256",
    state: attempt.state,
    scope: CODEX_BROWSER_SCOPE,
    ...CODEX_BROWSER_AUTHORIZE_EXTRA_PARAMS,
  }).toString();
  return url.href;
}

function callbackStateMatches(returned: string, state: string): boolean {
  const expected = Buffer.from(state);
  return ["", ...CODEX_BROWSER_STATE_SUFFIXES].some((suffix) => {
    if (!returned.endsWith(suffix)) return false;
    const given = Buffer.from(returned.slice(0, returned.length - suffix.length));
    return given.length === expected.length && timingSafeEqual(given, expected);
  });
}

function buildChatGptBrowserSignInResultPage(failure: Error | null): CallbackPage {
  if (failure) return { heading: "ChatGPT sign-in didn’t finish", message: failure.message };
  return { heading: "Signed in to ChatGPT", message: "You can close this tab and return to Orvane." };
}
