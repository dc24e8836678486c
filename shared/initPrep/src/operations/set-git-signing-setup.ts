import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { buildSelectedDesktopGitSigningDecision } from "../git-access/git-signing-decision.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import type { GitSigningRequest, Sent } from "./requests.ts";

const LABEL = "Git signing setup";

/** Stores how the project's machine signs commits, and makes the account's own keys if they are chosen but missing. */
export async function setGitSigningSetup(
  context: LocalPrepContext,
  { copyConfirmed, mode }: Sent<GitSigningRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const { project, repo } = context;
  const projectLayout = await context.claimLayout();
  // The environment in which the keys were found: many people set the keys' location only in their shell's settings.
  const { env } = await captureShellEnvironment({ cwd: repo.repoRoot, env: context.env });
  return context.changeState(async (state) => {
    assertUploadNotCommitted(state, LABEL);
    const decision = await buildSelectedDesktopGitSigningDecision({
      accountScope: project.accountScope,
      copyConfirmed: copyConfirmed === true,
      env,
      homeDir: project.homeDir,
      mode,
      previousDecision: state.gitSigningSetup,
      projectLayout,
    });
    clearPreparedBundleAfterBundleAffectingChange(state, LABEL);
    state.gitSigningSetup = decision;
    state.latestError = null;
    state.currentMessage =
      mode === "skip" ? "Git commit signing setup will be skipped." : "Git commit signing setup was selected.";
  });
}
