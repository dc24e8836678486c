/** The person's answer at the approval card. */
export type ComputerAccessApprovalAnswer =
  | { action: "copy" | "deny" | "run" | "turn_off_forgebay" }
  /** The card closed without a valid answer. */
  | { action: "dismissed" }
  /** The card couldn't be shown. */
  | { action: "failed" }
  | { action: "allow_always"; scope: "forgebay" | "project"; duration: "3h" | "until_off" };
