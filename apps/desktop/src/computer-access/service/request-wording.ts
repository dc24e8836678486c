/*
 * Builds the short texts about a request for the menu and the notifications. They share one
 * description of the source, such as "git pull from tidewatch" for a command or "~/notes to
 * tidewatch" for a copy.
 */
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import { previewDisplayText } from "../presentation/display-text.ts";

export type ApprovedBy = "always_allow" | "click" | "phone";

const PREVIEW_LENGTH = 48;

export function previewRequest(request: ComputerAccessRequest): string {
  const subject = request.operation === "run" ? request.payload.command : request.payload.path;
  return previewDisplayText(subject, PREVIEW_LENGTH);
}

export function describeRunning(request: ComputerAccessRequest): string {
  return request.operation === "run" ? `Running ${describeSource(request)}` : `Copying ${describeSource(request)}`;
}

/** Null for a completed request that the person approved with a click: it needs no notification. */
export function describeEnd(
  request: ComputerAccessRequest,
  outcome: "completed" | "failed" | "stopped",
  approvedBy: ApprovedBy,
): string | null {
  const isRun = request.operation === "run";
  const source = describeSource(request);
  // Gives "Stopped git pull from tidewatch" or "Stopped copying ~/notes to tidewatch".
  if (outcome === "stopped") return `Stopped ${isRun ? "" : "copying "}${source}`;
  if (outcome === "failed") return `Failed to ${isRun ? "run" : "copy"} ${source}.`;
  // Comes after the checks for the other outcomes, so a clicked request that fails or is stopped
  // still gets a text.
  if (approvedBy === "click") return null;
  const permission = approvedBy === "phone" ? "approved on your phone" : "Always allow";
  return `${isRun ? "Ran" : "Copied"} ${source}, ${permission}.`;
}

function describeSource(request: ComputerAccessRequest): string {
  return `${previewRequest(request)} ${request.operation === "run" ? "from" : "to"} ${request.display.forgebayName}`;
}
