import type { GitSigningDecision } from "./git-signing-decision.ts";

/** A bundle is made only once the person has decided about signed commits, where there is something to decide. */
export function assertGitSigningReadyForBundle(decision: Pick<GitSigningDecision, "status"> | null): void {
  if (decision?.status !== "needs_decision") return;
  throw new Error("Choose how Git commit signing should be set up before finalizing the bundle.");
}
