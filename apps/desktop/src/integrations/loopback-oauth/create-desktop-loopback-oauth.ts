import { readRecord } from "@orvane/forgebay-core/read-value";
import { untilBrowserReturns } from "../../sign-in/start-callback-listener.ts";
import type { DesktopLoopbackOauthProvider } from "./desktop-loopback-oauth-provider.ts";
import { isBoundedOpaqueValue } from "./is-bounded-opaque-value.ts";
import type { LoopbackOauthCallbackResult } from "./judge-loopback-callback.ts";
import { LoopbackOauthError, type LoopbackOauthErrorCode } from "./loopback-oauth-error.ts";
import { type LoopbackOauthFlow, startLoopbackOauthFlow } from "./start-loopback-oauth-flow.ts";

const DEFAULT_TIMEOUT_MS = 10 * 60_000;
const MAX_FAILURE_CODE_LENGTH = 256;

export interface DesktopLoopbackOauthOptions {
  /** Asks the service whether this page may open. The service approves it by returning the same address. */
  authorizeBrowserLaunch(launch: {
    attemptId: string;
    authorizationUrl: string;
    redirectUri: string;
  }): Promise<unknown>;
  /** Lets the service exchange the code. The service keeps the tokens and the code verifier to itself. */
  completeAuthorization(callback: { attemptId: string; result: LoopbackOauthCallbackResult }): Promise<unknown>;
  openExternalUrl(url: string): Promise<unknown>;
  /** The longest time from the listener's start to the browser's return. */
  timeoutMs?: number;
}

export interface LoopbackOauthPrepareResult {
  flowId: string;
  redirectUri: string;
}

export interface LoopbackOauthAuthorizeRequest {
  attemptId: string;
  /** The provider's sign-in page, with the parameters that the service has set for this attempt. */
  authorizationUrl: string;
  flowId: string;
}

export type LoopbackOauthCompletion = { state: "connected" } | { state: "expired" | "failed"; failureCode: string };

export interface DesktopLoopbackOauth<Request> {
  /** Starts a new flow and its listener. Closes an earlier flow. */
  prepare(request: Request): Promise<LoopbackOauthPrepareResult>;
  /** Opens the browser and waits until the person is back and the service has an outcome. */
  authorize(request: LoopbackOauthAuthorizeRequest): Promise<LoopbackOauthCompletion>;
  /** False when there is no such flow. */
  cancel(request: { flowId: string }): Promise<boolean>;
  close(): Promise<void>;
}

/**
 * Signs the user in to a provider in their browser, and passes the callback to the service, which connects the account.
 * One flow at a time.
 */
export function createDesktopLoopbackOauth<Request, Context>({
  authorizeBrowserLaunch,
  completeAuthorization,
  openExternalUrl,
  provider,
  timeoutMs = DEFAULT_TIMEOUT_MS,
}: DesktopLoopbackOauthOptions & {
  provider: DesktopLoopbackOauthProvider<Request, Context>;
}): DesktopLoopbackOauth<Request> {
  let latest: { context: Context; flow: LoopbackOauthFlow; isClaimed: boolean } | null = null;
  const createError = (code: LoopbackOauthErrorCode, cause?: unknown) => new LoopbackOauthError(provider, code, cause);
  return {
    prepare,
    authorize,
    async cancel({ flowId }) {
      const open = findOpen(flowId);
      await open?.flow.close("canceled");
      return open !== null;
    },
    close: async () => latest?.flow.close("canceled"),
  };

  function findOpen(flowId: string) {
    return latest?.flow.flowId === flowId && !latest.flow.failure ? latest : null;
  }

  async function prepare(request: Request): Promise<LoopbackOauthPrepareResult> {
    const context = provider.normalizePrepareRequest(request);
    if (context === null) throw createError("flow_unavailable");
    await latest?.flow.close("superseded");
    const flow = await startLoopbackOauthFlow(provider, timeoutMs);
    // Closes the flow that a second click may have started meanwhile.
    const other = latest;
    latest = { context, flow, isClaimed: false };
    await other?.flow.close("superseded");
    const { flowId, redirectUri } = flow;
    return { flowId, redirectUri };
  }

  async function authorize(request: LoopbackOauthAuthorizeRequest): Promise<LoopbackOauthCompletion> {
    const { attemptId, flowId } = request;
    const open = findOpen(flowId);
    if (!open || open.isClaimed) throw createError("flow_unavailable");
    const { context, flow } = open;
    const { redirectUri } = flow;
    const launch = provider.validateAuthorizationUrl({
      authorizationUrl: request.authorizationUrl,
      context,
      redirectUri,
    });
    // The flow stays open: the caller may try again with another address.
    if (!launch) throw createError("authorization_url_rejected");
    open.isClaimed = true;
    const { authorizationUrl, state } = launch;
    try {
      await approve({ attemptId, authorizationUrl, redirectUri });
      if (flow.failure) throw flow.failure;
      flow.log("backend", "authorized");
      const result = await untilBrowserReturns(flow.awaitCallback(state), openBrowser(flow, authorizationUrl));
      const completion = await complete({ attemptId, result });
      flow.log("backend", "completed");
      return completion;
    } finally {
      await flow.close();
    }
  }

  async function approve(launch: { attemptId: string; authorizationUrl: string; redirectUri: string }): Promise<void> {
    const approval = await authorizeBrowserLaunch(launch).catch((cause: unknown) => {
      throw createError("authorization_url_rejected", cause);
    });
    const isApproved = readRecord(approval).authorizationUrl === launch.authorizationUrl;
    if (!isApproved) throw createError("authorization_url_rejected");
  }

  async function openBrowser(flow: LoopbackOauthFlow, url: string): Promise<void> {
    try {
      await openExternalUrl(url);
    } catch (cause) {
      throw createError("browser_open_failed", cause);
    }
    flow.log("browser", "opened");
  }

  async function complete(callback: {
    attemptId: string;
    result: LoopbackOauthCallbackResult;
  }): Promise<LoopbackOauthCompletion> {
    const answer = await completeAuthorization(callback).catch((cause: unknown) => {
      throw createError("callback_invalid", cause);
    });
    const completion = normalizeCompletionResult(answer);
    if (!completion) throw createError("callback_invalid");
    return completion;
  }
}

/** Null if the service's answer isn't a valid outcome. */
function normalizeCompletionResult(answer: unknown): LoopbackOauthCompletion | null {
  const { failureCode, state, ...others } = readRecord(answer);
  if (Object.keys(others).length > 0) return null;
  if (state === "connected") return failureCode === undefined ? { state } : null;
  const isFailure =
    (state === "failed" || state === "expired") && isBoundedOpaqueValue(failureCode, MAX_FAILURE_CODE_LENGTH);
  return isFailure ? { state, failureCode } : null;
}
