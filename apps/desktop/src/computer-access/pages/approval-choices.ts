import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";

/** What the card offers for a request. */
export interface ApprovalChoices {
  /** What "Allow" does. */
  primary: "copy" | "run";
  /** Whether the forgebay that asks may be allowed more than this request. */
  canAllowForgebay: boolean;
  /** What the service's settings always allow, as long as this computer hasn't confirmed it. */
  existingAlwaysScope: "forgebay" | "project" | null;
}

export function describeApprovalChoices({
  alwaysAllowConfirmed,
  request: { display, operation, setting },
}: {
  request: ComputerAccessRequest;
  alwaysAllowConfirmed: boolean;
}): ApprovalChoices {
  const isUnconfirmed = setting.level === "always" && setting.standingAccessAllowed && !alwaysAllowConfirmed;
  return {
    primary: operation === "run" ? "run" : "copy",
    canAllowForgebay: display.alwaysAllowAvailable,
    existingAlwaysScope: isUnconfirmed && isScope(setting.source) ? setting.source : null,
  };
}

/** Whatever the card's page says, only an answer that it offered counts. */
export function readApprovalAnswer(value: unknown, choices: ApprovalChoices): ComputerAccessApprovalAnswer {
  const { action, duration, scope } = (value ?? {}) as Record<string, unknown>;
  if (action === "deny" || action === "turn_off_forgebay") return { action };
  if (action === choices.primary) return { action: choices.primary };
  const isOffered =
    isScope(scope) && (scope === choices.existingAlwaysScope || (scope === "forgebay" && choices.canAllowForgebay));
  if (action === "allow_always" && isOffered && (duration === "3h" || duration === "until_off")) {
    return { action, scope, duration };
  }
  return { action: "dismissed" };
}

function isScope(value: unknown): value is "forgebay" | "project" {
  return value === "forgebay" || value === "project";
}
