import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";

/** What the card offers for a request. */
export interface ApprovalChoices {
  /** What "Allow" does. */
  primary: "copy" | "run";
  /** Whether the card offers to allow the forgebay's later requests, too. */
  canAllowForgebay: boolean;
  /** The scope of the service's "always" setting, if the person hasn't confirmed it at this computer yet. */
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

/** Accepts only answers that the card offered, whatever its page sends. */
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
