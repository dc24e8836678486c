import { detectDesktopGitSigningSetup } from "../git-access/detect-git-signing-setup.ts";
import { createDesktopGitSigningDecisionFromPlan } from "../git-access/git-signing-decision.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";

/** Finds out how the project's commits are signed here. Whatever was decided by then stays. */
export async function detectGitSigning(
  { changeState, env: ownEnv, project, repo }: LocalPrepContext,
  { projectLayout }: { projectLayout: DesktopProjectLayout },
): Promise<void> {
  const { env } = await captureShellEnvironment({ cwd: repo.repoRoot, env: ownEnv });
  const plan = await detectDesktopGitSigningSetup({ env, homeDir: project.homeDir, projectLayout });
  await changeState((state) => {
    state.gitSigningSetup ??= createDesktopGitSigningDecisionFromPlan({ plan });
  });
}
