import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ShownNotification } from "./computer-access-notifications.ts";

/** How far this computer is with one request. */
export interface RequestHandling {
  phase: HandlingPhase;
  /** The request as the service lists it now, but with the payload that it first had. */
  request: ComputerAccessRequest;
  /** The file or folder that the agent wants a copy of; null until it has been inspected. */
  inspection: CopyableItem | null;
  /** Tells the person that the request waits for them. */
  notice: ShownNotification | null;
  /** `phoneApprovedAt` of the phone approval that has been used already. */
  usedPhoneApproval: number | null;
}

export type HandlingPhase =
  | "deciding"
  /** The screen is locked, so only the paired phone can approve the request. */
  | "waiting_phone"
  | "queued"
  /** Its card is open. */
  | "window"
  /** Further approvals have no effect. */
  | "approved"
  | "running"
  | "done";

/** Check it after each `await`: a request that was dropped meanwhile is "done". */
export function isLive({ phase }: RequestHandling): boolean {
  return phase !== "done";
}

export function isWaitingForApproval({ phase }: RequestHandling): boolean {
  return phase === "waiting_phone" || phase === "queued" || phase === "window";
}
