import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { detectDesktopGitSigningSetup } from "../git-access/detect-git-signing-setup.ts";
import { createDesktopGitSigningDecisionFromPlan } from "../git-access/git-signing-decision.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";

/** Finds out how the project's commits are signed here. Keeps a decision that has been made meanwhile. */
export async function detectGitSigning(
  { changeState, project }: LocalPrepContext,
  { env, projectLayout }: { env: NodeJS.ProcessEnv; projectLayout: DesktopProjectLayout },
): Promise<void> {
  const plan = await detectDesktopGitSigningSetup({ env, homeDir: project.homeDir, projectLayout });
  await changeState((state) => {
    state.gitSigningSetup ??= createDesktopGitSigningDecisionFromPlan({ plan });
  });
}
