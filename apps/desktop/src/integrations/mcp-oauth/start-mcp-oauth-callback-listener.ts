/*
 * Waits for one OAuth callback and takes it from the browser or from an address that the person
 * pastes. Both ways lead to the same promise: a visit's answer may carry an outcome, and a pasted
 * address is passed to `settle`. A cancel or the time limit ends the wait with an error. Problems
 * that the person can correct in a pasted address are reported back, and the wait goes on.
 */
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { answerWithCallbackPage } from "../../sign-in/answer-with-callback-page.ts";
import {
  type CallbackAnswer,
  type CallbackVisit,
  startCallbackListener,
} from "../../sign-in/start-callback-listener.ts";
import { evaluateManualMcpOAuthCallbackUrl } from "./evaluate-manual-mcp-oauth-callback-url.ts";
import { McpOAuthCompanionError } from "./mcp-oauth-companion-error.ts";
import { MAX_CALLBACK_TARGET_CHARS, type McpOAuthCallback, readMcpOAuthCallback } from "./read-mcp-oauth-callback.ts";

const FAILED = "Authentication failed";

export interface McpOAuthCallbackListenerOptions {
  callbackPath: string;
  expectedState: string;
  manualCallbackInput?: McpOAuthManualCallbackInput;
  signal: AbortSignal;
  timeoutMs: number;
}

/** A second way to get the callback's address: the person pastes it. */
export interface McpOAuthManualCallbackInput {
  /** Waits for the next text that the person pastes. Resolves to null when no more will come. */
  readCallbackUrl(signal: AbortSignal): Promise<string | null>;
  reportRejectedCallbackUrl(message: string): void;
}

export interface McpOAuthCallbackListener {
  redirectUri: string;
  /** Resolves to the callback, from the browser or pasted. Rejects when the sign-in can't succeed any more. */
  callback: Promise<McpOAuthCallback>;
  close(): Promise<void>;
}

/** Starts the listener to which an MCP server's authorization server sends the browser back. */
export async function startMcpOAuthCallbackListener({
  callbackPath,
  expectedState,
  manualCallbackInput,
  signal,
  timeoutMs,
}: McpOAuthCallbackListenerOptions): Promise<McpOAuthCallbackListener> {
  // Whatever stops the listener from starting, the caller sees the single code
  // `callback_unavailable`.
  const listener = await startCallbackListener({
    answer,
    path: callbackPath,
    timeLimit: { ms: timeoutMs, createError: () => new McpOAuthCompanionError("callback_timeout") },
  }).catch(() => {
    throw new McpOAuthCompanionError("callback_unavailable");
  });
  const { close, outcome: callback, redirectUri, settle } = listener;
  const cancel = () => void close(new McpOAuthCompanionError("canceled"));
  signal.addEventListener("abort", cancel, { once: true });
  // The signal may have been aborted before or during the start. The event doesn't fire again for
  // a new handler, so without this check the listener would wait until its time limit.
  if (signal.aborted) cancel();
  if (manualCallbackInput) void readPastedCallbacks(manualCallbackInput);
  return { redirectUri, callback, close };

  // The page is what the browser shows; only an answer with an outcome ends the sign-in. The order
  // of the checks therefore matters: requests that aren't page visits are turned away first, so
  // that an image on some website can't end a sign-in with a wrong state.
  function answer({ isLate, request, url }: CallbackVisit): CallbackAnswer<McpOAuthCallback> {
    const { method, url: target = "" } = request;
    if (!isPageVisit(request)) return page(404, "Not found");
    if (target.length > MAX_CALLBACK_TARGET_CHARS)
      return page(414, FAILED, protocolError("The OAuth callback was too large."));
    // Carries no outcome, so a POST with the right code and state changes nothing, and a later GET
    // can still succeed.
    if (method !== "GET") return page(405, FAILED);
    if (!url) return page(404, "Not found");
    // Comes before the query is read, so that reloading the page after a success isn't reported as
    // a new one.
    if (isLate) return page(409, "Authentication already completed");
    const outcome = readMcpOAuthCallback(url.searchParams, expectedState);
    switch (outcome) {
      case "state_mismatch":
        return page(400, FAILED, new McpOAuthCompanionError(outcome));
      case "provider_denied":
        return page(200, "Authentication was not completed", new McpOAuthCompanionError(outcome));
      case "code_missing":
        return page(400, FAILED, protocolError("The OAuth callback did not include an authorization code."));
      // The failures are handled above, so what remains is the callback with its code.
      default:
        return page(200, "Authentication successful", outcome);
    }
  }

  // Reads one text after another until one settles the sign-in, the input ends, or the callback
  // arrives another way.
  async function readPastedCallbacks(input: McpOAuthManualCallbackInput): Promise<void> {
    const ended = new AbortController();
    const end = () => ended.abort();
    // Both handlers are needed: the pending read must also stop after a failure, and this branch
    // of the promise must not reject unhandled.
    callback.then(end, end);
    while (true) {
      // A failed read counts as the end of the input. The browser can still complete the sign-in.
      const text = await input.readCallbackUrl(ended.signal).catch(() => null);
      // The second check drops a text that arrives when the sign-in is already over.
      if (text === null || ended.signal.aborted) return;
      const outcome = evaluateManualMcpOAuthCallbackUrl({ expectedState, input: text, redirectUri });
      // Text means that the person can try again, as after an address without a code. A callback
      // or an error is final.
      if (typeof outcome !== "string") return settle(outcome);
      input.reportRejectedCallbackUrl(outcome);
    }
  }
}

/**
 * Leave out the outcome to show a page while the listener keeps waiting.
 */
function page(
  status: number,
  heading: string,
  outcome?: McpOAuthCallback | McpOAuthCompanionError,
): CallbackAnswer<McpOAuthCallback> {
  return { ...answerWithCallbackPage(status, heading, "You can close this tab and return to Orvane."), outcome };
}

function protocolError(message: string): McpOAuthCompanionError {
  return new McpOAuthCompanionError("sdk_protocol_error", message);
}
