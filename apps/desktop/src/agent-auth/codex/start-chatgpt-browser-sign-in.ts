/*
 * Runs an OAuth authorization code flow with PKCE through the user's browser. The listener starts
 * first, because the authorize URL has to contain the port it got. When the browser comes back,
 * `answer` checks the state, has `finish` exchange the code and save the credential, and returns a
 * page together with the outcome. `complete` waits for that outcome, emits the last event and
 * settles `completion`. Cancellation goes through `canceling`, which aborts the token request, and
 * through closing the listener.
 */
import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";
import { isRetryableListenError } from "../../foundation/listen-on-loopback-port.ts";
import { answerWithCallbackPage } from "../../sign-in/answer-with-callback-page.ts";
import { createPkceChallenge, createRandomText } from "../../sign-in/pkce.ts";
import {
  type CallbackAnswer,
  type CallbackListener,
  type CallbackListenerOptions,
  type CallbackVisit,
  startCallbackListener,
} from "../../sign-in/start-callback-listener.ts";
import { ChatGptBrowserSignInError, type ChatGptBrowserSignInErrorCode } from "./chatgpt-browser-sign-in-error.ts";
import type { HandOverLocalPort } from "./codex-credentials-request.ts";
import {
  CODEX_BROWSER_AUTHORIZE_EXTRA_PARAMS,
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
/**
 * Applies to the token request alone, apart from the time that the user may take.
 */
const TOKEN_REQUEST_TIMEOUT_MS = 30_000;

export interface ChatGptBrowserSignInOptions {
  callbackPorts?: readonly number[];
  /**
   * Called only after each port in the list has turned out to be taken.
   */
  handOverLocalPort?: HandOverLocalPort;
  onEvent(event: ChatGptBrowserSignInEvent): void;
  /** Gets the text of Codex's "auth.json"; the browser's page shows whether it was saved. */
  saveCredential(authJson: string): Promise<unknown>;
  signal?: AbortSignal | null;
  /** How long the user may take in the browser. */
  timeoutMs?: number;
}

export interface ChatGptBrowserSignInEvent {
  attemptId: string;
  /**
   * Counted from the start of the attempt, so it includes the search for a port.
   */
  elapsedMs: number;
  /**
   * Set only for "failed".
   */
  errorCode: ChatGptBrowserSignInErrorCode | null;
  /**
   * Set, like `url`, only for "token_exchange_finished".
   */
  httpStatus: number | null;
  port: number;
  /**
   * "listening" comes first and "failed" or "saved" last. "callback_state_mismatch" can occur
   * repeatedly in between, since a wrong state leaves the attempt open. An attempt canceled before
   * it listens emits nothing.
   */
  stage: "listening" | "callback_state_mismatch" | "callback_received" | "token_exchange_finished" | "failed" | "saved";
  url: string | null;
}

export interface ChatGptBrowserSignInAttempt {
  /** The page that the person has to open in their browser. */
  authorizeUrl: string;
  /** Resolves when the credential is saved, rejects if the sign-in fails. First, a waiting browser gets its page. */
  completion: Promise<void>;
  /** Ends the attempt, unless it is saving already, and frees the port. */
  close(): Promise<void>;
}

/** Signs a person in with their ChatGPT account as the Codex CLI does, without the CLI. */
export async function startChatGptBrowserSignIn({
  callbackPorts = CODEX_BROWSER_CALLBACK_PORTS,
  handOverLocalPort = async () => {},
  onEvent,
  saveCredential,
  signal,
  timeoutMs = SIGN_IN_TIMEOUT_MS,
}: ChatGptBrowserSignInOptions): Promise<ChatGptBrowserSignInAttempt> {
  // An aborted signal doesn't fire "abort" again, so it has to be checked here, and once more
  // below, because it can be aborted while the listener starts.
  if (signal?.aborted) throw new ChatGptBrowserSignInError("canceled");
  const attemptId = createRandomText(6);
  const startedAt = Date.now();
  // The verifier stays in this process until the token request. The authorize URL contains only
  // the challenge made from it.
  const verifier = createRandomText(64);
  const state = createRandomText(32);
  const canceling = new AbortController();

  const listener = await startOnFirstFreePort(callbackPorts, handOverLocalPort, {
    answer,
    path: CODEX_BROWSER_CALLBACK_PATH,
    timeLimit: { ms: timeoutMs, createError: () => new ChatGptBrowserSignInError("timed_out") },
  });
  const { redirectUri } = listener;
  signal?.addEventListener("abort", cancel, { once: true });
  if (signal?.aborted) {
    // The listener is running by now, so its port has to be freed before the call fails.
    await cancel();
    throw new ChatGptBrowserSignInError("canceled");
  }
  emit("listening");
  const completion = complete();
  // Prevents an unhandled rejection if it fails before anyone awaits it.
  completion.catch(() => {});
  return {
    authorizeUrl: buildAuthorizeUrl({ challenge: createPkceChallenge(verifier), redirectUri, state }),
    completion,
    close: cancel,
  };

  // An answer without an `outcome` leaves the attempt open, and one with it ends the attempt. The
  // order of the checks matters: a late visit gets 409 whatever its state is, and only a visit
  // with the right state reaches `finish`.
  function answer({ isLate, url }: CallbackVisit): CallbackAnswer<"saved"> | Promise<CallbackAnswer<"saved">> {
    if (!url)
      return answerWithCallbackPage(404, "Page not found", "This address is only used to finish ChatGPT sign-in.");
    if (isLate) {
      const heading = "ChatGPT sign-in is already finishing";
      return answerWithCallbackPage(409, heading, "Return to Orvane to see the result.");
    }
    if (!callbackStateMatches(url.searchParams.get("state") ?? "", state)) {
      emit("callback_state_mismatch");
      const heading = "This sign-in link is out of date";
      return answerWithCallbackPage(400, heading, "Return to Orvane and start ChatGPT sign-in again.");
    }
    emit("callback_received");
    // A failure is returned as an outcome beside its page, not as a rejection, so the browser can
    // show the reason. That page has status 200 too.
    return finish(url.searchParams).then(
      () => {
        const message = "You can close this tab and return to Orvane.";
        return { ...answerWithCallbackPage(200, "Signed in to ChatGPT", message), outcome: "saved" };
      },
      (failure: ChatGptBrowserSignInError) => {
        const heading = "ChatGPT sign-in didn’t finish";
        return { ...answerWithCallbackPage(200, heading, failure.message), outcome: failure };
      },
    );
  }

  /** Throws only `ChatGptBrowserSignInError`. */
  async function finish(callback: URLSearchParams): Promise<void> {
    // Checked before the code, so a callback with both an error and a code counts as denied.
    if (callback.get("error")) throw new ChatGptBrowserSignInError("authorization_denied");
    const code = callback.get("code");
    if (!code) throw new ChatGptBrowserSignInError("callback_missing_code");
    const authJson = await exchange(code);
    // Cancellation isn't checked from here on: once saving has begun, its success or failure
    // decides the outcome.
    await saveCredential(authJson).catch((error: unknown) => {
      throw new ChatGptBrowserSignInError("credential_save_failed", error);
    });
  }

  async function exchange(code: string): Promise<string> {
    const authJson = await exchangeCodexCode({
      code,
      onAnswer: (httpStatus) => emit("token_exchange_finished", { httpStatus, url: CODEX_OAUTH_TOKEN_URL }),
      redirectUri,
      signal: AbortSignal.any([canceling.signal, AbortSignal.timeout(TOKEN_REQUEST_TIMEOUT_MS)]),
      verifier,
    }).catch((error: unknown) => {
      // After a cancellation, whatever error the request ended with is reported as "canceled".
      // Other errors, such as that of a timeout, pass through unchanged.
      throw canceling.signal.aborted ? new ChatGptBrowserSignInError("canceled", error) : error;
    });
    // The cancellation may come when the request has already succeeded and can no longer fail.
    // This is the last check before saving.
    if (canceling.signal.aborted) throw new ChatGptBrowserSignInError("canceled");
    return authJson;
  }

  /** Cancels the sign-in, unless the credential is already being saved. */
  function cancel(): Promise<void> {
    // Aborting ends a token request that a visit may be waiting for, so that the browser can still
    // get its page. The error given to the listener covers an attempt that no browser has come
    // back to.
    canceling.abort();
    return listener.close(new ChatGptBrowserSignInError("canceled"));
  }

  async function complete(): Promise<void> {
    try {
      // The outcome "saved" is also the name of the last stage, so it can be emitted as it is.
      emit(await listener.outcome);
    } catch (error) {
      emit("failed", { errorCode: (error as ChatGptBrowserSignInError).code });
      throw error;
    } finally {
      void listener.close();
    }
  }

  function emit(
    step: ChatGptBrowserSignInEvent["stage"],
    { errorCode = null, httpStatus = null, url = null }: Partial<ChatGptBrowserSignInEvent> = {},
  ): void {
    // Read from the redirect URI, because a 0 in the list of ports stands for whichever port the
    // system assigned.
    const port = Number(new URL(redirectUri).port);
    onEvent({ attemptId, elapsedMs: Date.now() - startedAt, errorCode, httpStatus, port, stage: step, url });
  }
}

/**
 * Goes through the ports twice. For 5000 and 5001, it tries to listen on 5000, then on 5001, then
 * asks for 5000 to be handed over, then 5001, and stops at the first success.
 */
async function startOnFirstFreePort<Result>(
  ports: readonly number[],
  handOverLocalPort: HandOverLocalPort,
  options: CallbackListenerOptions<Result>,
): Promise<CallbackListener<Result>> {
  // Collects the listener here because `listen` may run inside `handOverLocalPort`, whose own
  // result isn't used.
  const listeners: CallbackListener<Result>[] = [];
  const listen = async (port: number) => {
    try {
      listeners.push(await startCallbackListener({ ...options, port }));
    } catch (error) {
      // A port that can't be had leaves the list empty, so the search goes on. Any other error
      // ends it.
      if (!isRetryableListenError(error)) throw error;
    }
  };
  const takeOver = (port: number) => handOverLocalPort(port, () => listen(port));
  // This client may be forwarding the ports to a machine where an agent signs in. Takes a port from such a forward only
  // if none is free.
  for (const take of [listen, takeOver]) {
    for (const port of ports) {
      await take(port);
      if (listeners[0]) return listeners[0];
    }
  }
  throw new ChatGptBrowserSignInError("callback_port_unavailable");
}

function buildAuthorizeUrl(attempt: { challenge: string; redirectUri: string; state: string }): string {
  const url = new URL(CODEX_OAUTH_AUTHORIZE_URL);
  // Replaces the whole query and encodes each value. The extra parameters come last, so they would
  // win over one of the same name.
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
  // Compares the whole text with the state alone and with the state plus each known suffix. A mere
  // prefix check would also accept the state followed by "x".
  return ["", ...CODEX_BROWSER_STATE_SUFFIXES].some((suffix) => isSameSecret(returned, state + suffix));
}
