import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { ApprovalChoices } from "./approval-choices.ts";

export interface ApprovalPage {
  request: ComputerAccessRequest;
  /** What a copy would take along; null for a command. */
  inspection: CopyableItem | null;
  email: string;
  queuedCount: number;
  choices: ApprovalChoices;
  formatTime(time: number): string;
}

/** The card shows the least first, but for what the person decided elsewhere: the details have that to confirm. */
export function firstView({ choices }: ApprovalPage): "card" | "full" {
  return choices.existingAlwaysScope ? "full" : "card";
}
