import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { isObject } from "@orvane/forgebay-core/read-value";
import { createServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import { withTimeout } from "@orvane/forgebay-core/time-limit";
import { coerceUpgradeRequiredError } from "@orvane/forgebay-core/upgrade-required";
import type { BackendConnection, BackendFunctionKind } from "./backend-connection.ts";
import { LOG_TAG } from "./log-tag.ts";

export const CONVEX_REQUEST_TIMEOUT_MS = 15_000;

/** Calls a backend function for the signed-in user, with a time limit and log lines. */
export async function callConvexViewerFunction(
  connection: BackendConnection,
  kind: BackendFunctionKind,
  functionName: string,
  args: object,
): Promise<unknown> {
  const fields = { functionName, kind, requestId: randomUUID() };
  console.info(LOG_TAG, "control-plane-viewer-function", { ...fields, status: "start" });
  try {
    const answer = await callWithTimeLimit(connection, kind, functionName, args);
    console.info(LOG_TAG, "control-plane-viewer-function", { ...fields, status: "ok" });
    return answer;
  } catch (error) {
    console.warn(LOG_TAG, "control-plane-viewer-function", { ...fields, status: "error", error: errorMessage(error) });
    throw error;
  }
}

/**
 * The call may still take effect on the service after its time is up. Errors leave out keys and tokens from the
 * arguments, since callers may log them.
 */
export async function callWithTimeLimit(
  connection: BackendConnection,
  kind: BackendFunctionKind,
  functionName: string,
  args: object,
  timeoutMs: number = CONVEX_REQUEST_TIMEOUT_MS,
): Promise<unknown> {
  const message = `Convex request timed out after ${timeoutMs}ms while calling ${functionName}.`;
  try {
    return await withTimeout(connection.call(kind, functionName, args), timeoutMs, message);
  } catch (error) {
    const describedFailure = describeFailure(error, args);
    const refusal = isAnswer(error) ? createServiceRefusal(describedFailure) : new Error(describedFailure);
    throw findUpgradeRequired(error) ?? refusal;
  }
}

/**
 * Whether the service itself has answered with an error. The realtime client reports a lost connection in the same
 * form.
 */
function isAnswer(error: unknown): boolean {
  const message = errorMessage(error);
  return message.startsWith("[CONVEX ") && !message.includes("Connection lost while action was in flight");
}

/** The service's own message is in the error's `data`, or within the text that the realtime client puts around it. */
function findUpgradeRequired(error: unknown) {
  const wrapped = /^\[CONVEX [^\]]*\] (?:\[Request ID: [^\]]*\] Server Error\s+)?(?:Uncaught \w*Error: )?(.*)/;
  const candidates = [error, (error as { data?: unknown } | null)?.data, wrapped.exec(errorMessage(error))?.[1]];
  for (const candidate of candidates) {
    const upgradeRequired = coerceUpgradeRequiredError(candidate, { source: "control_plane" });
    if (upgradeRequired) return upgradeRequired;
  }
  return null;
}

/** Leaves out the arguments that the error quotes, since they may be tokens. */
function describeFailure(error: unknown, args: object): string {
  const message = errorMessage(error).replace(/\b(original object|object:|value:).*/is, "$1 (left out)");
  return quoteAnswer(message, findSecrets(args));
}

/** Every text that may be a key or a token: long, and neither a sentence nor a path. */
function findSecrets(value: unknown): string[] {
  if (typeof value === "string") return /^[^\s/]{20,}$/.test(value) ? [value] : [];
  return isObject(value) ? Object.values(value).flatMap(findSecrets) : [];
}
