import type { GitSigningDecision } from "./git-signing-decision.ts";

/** Throws if the person still has to decide how commits are signed on the machine. */
export function assertGitSigningReadyForBundle(decision: Pick<GitSigningDecision, "status"> | null): void {
  if (decision?.status !== "needs_decision") return;
  throw new Error("Choose how Git commit signing should be set up before finalizing the bundle.");
}
