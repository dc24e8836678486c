import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { isPageVisit } from "@orvane/forgebay-core/is-page-visit";
import { listenOnLoopbackPort } from "../../foundation/listen-on-loopback-port.ts";
import { sendCallbackPage } from "../../sign-in/send-callback-page.ts";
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

/** A second way for the browser's address to come back: the person pastes it. */
export interface McpOAuthManualCallbackInput {
  /** Gives the next text, or null when no more will come. */
  readCallbackUrl(signal: AbortSignal): Promise<string | null>;
  reportRejectedCallbackUrl(message: string): void;
}

export interface McpOAuthCallbackListener {
  redirectUri: string;
  /** Fails when the sign-in can't succeed any more. */
  callback: Promise<McpOAuthCallback>;
  close(): Promise<void>;
}

interface Answer {
  status: number;
  heading: string;
  /** Absent when the listener goes on waiting. */
  outcome?: McpOAuthCallback | McpOAuthCompanionError;
}

/** Where the browser comes back to from an MCP server's authorization server. */
export async function startMcpOAuthCallbackListener({
  callbackPath,
  expectedState,
  manualCallbackInput,
  signal,
  timeoutMs,
}: McpOAuthCallbackListenerOptions): Promise<McpOAuthCallbackListener> {
  const callback = Promise.withResolvers<McpOAuthCallback>();
  // It may fail before anyone waits for it.
  callback.promise.catch(() => {});
  let isDecided = false;
  const closing = new AbortController();

  const { localPort, server } = await listenOnLoopbackPort({
    port: 0,
    strategy: "canonical_only",
    createServer: () => createServer(answer),
  }).catch(() => {
    throw new McpOAuthCompanionError("callback_unavailable");
  });
  // A connection that can't be accepted is its browser's loss alone.
  server.on("error", () => {});
  const redirectUri = `http://127.0.0.1:${localPort}${callbackPath}`;
  const timer = setTimeout(() => end("callback_timeout"), timeoutMs).unref();
  const cancel = () => end("canceled");
  signal.addEventListener("abort", cancel, { once: true });
  if (signal.aborted) cancel();
  if (manualCallbackInput) void readPastedCallbacks(manualCallbackInput);
  return { redirectUri, callback: callback.promise, close };

  function answer(request: IncomingMessage, response: ServerResponse): void {
    const { heading, outcome, status } = judge(request);
    if (outcome) decide(outcome, response);
    sendCallbackPage(response, status, { heading, message: "You can close this tab and return to Orvane." });
  }

  function judge(request: IncomingMessage): Answer {
    const { method, url: target = "" } = request;
    if (!isPageVisit(request)) return { status: 404, heading: "Not found" };
    if (target.length > MAX_CALLBACK_TARGET_CHARS)
      return { status: 414, heading: FAILED, outcome: protocolError("The OAuth callback was too large.") };
    if (method !== "GET") return { status: 405, heading: FAILED };
    const url = URL.parse(target, redirectUri);
    if (url?.pathname !== callbackPath) return { status: 404, heading: "Not found" };
    if (isDecided) return { status: 409, heading: "Authentication already completed" };
    const outcome = readMcpOAuthCallback(url.searchParams, expectedState);
    switch (outcome) {
      case "state_mismatch":
        return { status: 400, heading: FAILED, outcome: new McpOAuthCompanionError(outcome) };
      case "provider_denied":
        return {
          status: 200,
          heading: "Authentication was not completed",
          outcome: new McpOAuthCompanionError(outcome),
        };
      case "code_missing":
        return {
          status: 400,
          heading: FAILED,
          outcome: protocolError("The OAuth callback did not include an authorization code."),
        };
      default:
        return { status: 200, heading: "Authentication successful", outcome };
    }
  }

  async function readPastedCallbacks(input: McpOAuthManualCallbackInput): Promise<void> {
    while (!isDecided) {
      const text = await input.readCallbackUrl(closing.signal).catch(() => null);
      if (text === null || isDecided) return;
      const outcome = evaluateManualMcpOAuthCallbackUrl({ expectedState, input: text, redirectUri });
      if (typeof outcome === "string") input.reportRejectedCallbackUrl(outcome);
      else decide(outcome);
    }
  }

  /** The first outcome counts. The browser that brought it has its page before the port closes. */
  function decide(outcome: McpOAuthCallback | McpOAuthCompanionError, response?: ServerResponse): void {
    if (isDecided) return;
    isDecided = true;
    const settle = () => (outcome instanceof Error ? callback.reject(outcome) : callback.resolve(outcome));
    if (response) response.once("close", settle);
    else settle();
  }

  function end(reason: "callback_timeout" | "canceled"): void {
    decide(new McpOAuthCompanionError(reason));
    void close();
  }

  async function close(): Promise<void> {
    closing.abort();
    clearTimeout(timer);
    signal.removeEventListener("abort", cancel);
    await closeHttpServer(server);
  }
}

function protocolError(message: string): McpOAuthCompanionError {
  return new McpOAuthCompanionError("sdk_protocol_error", message);
}
