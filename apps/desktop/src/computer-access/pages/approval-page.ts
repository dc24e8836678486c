import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ApprovalChoices } from "./approval-choices.ts";

export interface ApprovalPage {
  request: ComputerAccessRequest;
  /** The file or folder to copy; null for a command. */
  inspection: CopyableItem | null;
  email: string;
  queuedCount: number;
  choices: ApprovalChoices;
  formatTime(time: number): string;
}

/** The card opens in its short view, unless there is an "always" setting to confirm: that is in the details. */
export function firstView({ choices }: ApprovalPage): "card" | "full" {
  return choices.existingAlwaysScope ? "full" : "card";
}
