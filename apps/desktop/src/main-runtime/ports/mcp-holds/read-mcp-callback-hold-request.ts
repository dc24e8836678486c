/*
 * Turns an unknown value into a checked hold request, or throws with one and the same message
 * whichever of the fields is wrong.
 */
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import {
  type DesktopPortRuntimeContext,
  normalizeDesktopPortRuntimeContext,
} from "@orvane/port-forwarding/desktop-port-runtime-context";
import { MAX_PORT } from "../../../foundation/listen-on-loopback-port.ts";
import type { McpCallbackHoldRequest } from "../../bridge/contract/forgebay.ts";

export function readMcpCallbackHoldRequest(value: unknown): McpCallbackHoldRequest {
  const request = readRecord(value);
  const holdId = readText(request.holdId);
  // Zero stands for whatever isn't an integer, so the text "3000" fails the range check below just
  // as a missing port does.
  const callbackPort = Number.isInteger(request.callbackPort) ? Number(request.callbackPort) : 0;
  const context = readContext(request.context);
  if (!holdId || callbackPort < 1 || callbackPort > MAX_PORT || !context) throw invalid();
  return { holdId, callbackPort, context };
}

function readContext(value: unknown): DesktopPortRuntimeContext | null {
  try {
    return normalizeDesktopPortRuntimeContext(value);
  } catch (error) {
    // The normalizer's own error is kept as the cause behind the uniform message.
    throw invalid(error);
  }
}

function invalid(cause?: unknown): Error {
  return new Error("Invalid MCP callback hold request.", { cause });
}
