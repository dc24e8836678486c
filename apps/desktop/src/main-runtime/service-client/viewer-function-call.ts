import { randomUUID } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { withTimeout } from "@orvane/forgebay-core/time-limit";
import { coerceUpgradeRequiredError } from "@orvane/forgebay-core/upgrade-required";
import { LOG_TAG } from "../../foundation/log-tag.ts";
import type { BackendConnection, BackendFunctionKind } from "./backend-connection.ts";

export const CONVEX_REQUEST_TIMEOUT_MS = 15_000;

/** Calls a backend function for the signed-in user, with a time limit and log lines. */
export async function callViewerFunction(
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
    const failure = { ...fields, status: "error", error: withoutQuotedArguments(errorMessage(error)) };
    console.warn(LOG_TAG, "control-plane-viewer-function", failure);
    throw error;
  }
}

/** The call may still take effect on the service after its time is up. */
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
    throw findUpgradeRequired(error) ?? error;
  }
}

/** The service's own word lies in the error's data, or within the text that the realtime client puts around it. */
function findUpgradeRequired(error: unknown) {
  const wrapped = /^\[CONVEX [^\]]*\] (?:\[Request ID: [^\]]*\] Server Error\s+)?(?:Uncaught \w*Error: )?(.*)/;
  const candidates = [error, (error as { data?: unknown } | null)?.data, wrapped.exec(errorMessage(error))?.[1]];
  for (const candidate of candidates) {
    const upgradeRequired = coerceUpgradeRequiredError(candidate, { source: "control_plane" });
    if (upgradeRequired) return upgradeRequired;
  }
  return null;
}

/** A refused argument is quoted in the error, and it may be a token. */
function withoutQuotedArguments(message: string): string {
  return message.replace(/\b(original object|object:|value:).*/is, "$1 (left out)");
}
