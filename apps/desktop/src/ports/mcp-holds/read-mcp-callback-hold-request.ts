/*
 * Checks an untyped value and narrows it to a hold ID, a valid port and a machine context,
 * dropping other fields. A missing part, or a context that can't be normalized, ends in the same
 * error message.
 */
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import {
  type DesktopPortRuntimeContext,
  normalizeDesktopPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";
import { isPort } from "@orvane/port-forwarding/project-port-forwarding-policy";
import type { McpCallbackHoldRequest } from "../../bridge/contract/forgebay.ts";

export function readMcpCallbackHoldRequest(value: unknown): McpCallbackHoldRequest {
  const request = readRecord(value);
  const { callbackPort } = request;
  const holdId = readText(request.holdId);
  const context = readContext(request.context);
  if (!holdId || !isPort(callbackPort) || !context) throw invalid();
  return { holdId, callbackPort, context };
}

function readContext(value: unknown): DesktopPortRuntimeContext | null {
  try {
    return normalizeDesktopPortRuntimeContext(value);
  } catch (error) {
    // Keeps the normalizer's own error as `cause`. A null context doesn't throw here; the caller
    // refuses it.
    throw invalid(error);
  }
}

function invalid(cause?: unknown): Error {
  return new Error("Invalid MCP callback hold request.", { cause });
}
