import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ShownNotification } from "./computer-access-notifications.ts";

/** How far this computer is with one request. */
export interface RequestHandling {
  phase: HandlingPhase;
  /** As it is listed by now, with the payload that it came with. */
  request: ComputerAccessRequest;
  /** Of what the agent wants a copy of. */
  inspection: CopyableItem | null;
  /** Tells the person that the request waits for them. */
  notice: ShownNotification | null;
  /** The phone's approval that has been tried already. */
  usedPhoneApproval: number | null;
}

export type HandlingPhase =
  | "deciding"
  /** The screen is locked. */
  | "waiting_phone"
  | "queued"
  /** Its card is open. */
  | "window"
  /** Someone has said yes, and nobody else can say so again. */
  | "approved"
  | "running"
  | "done";

/** Look after each wait: whoever has dropped the request has said that it is done. */
export function isLive({ phase }: RequestHandling): boolean {
  return phase !== "done";
}

export function isWaitingForApproval({ phase }: RequestHandling): boolean {
  return phase === "waiting_phone" || phase === "queued" || phase === "window";
}
