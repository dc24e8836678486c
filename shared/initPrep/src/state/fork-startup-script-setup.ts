import { buildRecommendedForkStartupScript, normalizeForkStartupBranchName } from "../git/fork-startup-script.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";

/** What a copy of the machine runs when it starts. */
export interface ForkStartupScriptSetup {
  startupScript: string;
  /** The branch that the recommended script brings up to date. */
  recommendationBranch: string | null;
  recommendationStatus: "no_origin" | "ready" | "unknown_branch";
}

/** Recommends a script, unless one is given; an empty one counts as given. */
export function createForkStartupScriptSetup({
  branch,
  repo,
  startupScript,
}: {
  branch?: string | null;
  repo: Pick<RepoIdentity, "origin" | "originDefaultBranch">;
  startupScript?: unknown;
}): ForkStartupScriptSetup {
  const recommendationBranch =
    normalizeForkStartupBranchName(branch) ?? normalizeForkStartupBranchName(repo.originDefaultBranch);
  const hasOrigin = !!repo.origin?.trim();
  const recommended = hasOrigin && recommendationBranch && buildRecommendedForkStartupScript(recommendationBranch);
  return {
    startupScript: typeof startupScript === "string" ? startupScript.trim() : recommended || "",
    recommendationBranch,
    recommendationStatus: !hasOrigin ? "no_origin" : recommended ? "ready" : "unknown_branch",
  };
}
