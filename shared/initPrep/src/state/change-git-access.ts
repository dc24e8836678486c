import { assertGitAccessEditingAllowed } from "./assert-git-access-editing-allowed.ts";
import { clearPreparedBundleAfterBundleAffectingChange } from "./clear-prepared-bundle.ts";
import type { DesktopLocalPrepState } from "./local-prep-state.ts";

type SshAccess = Pick<DesktopLocalPrepState, "repoSshPublicKeyFingerprint" | "repoSshSetup">;
type GitAccess = SshAccess &
  Pick<DesktopLocalPrepState, "githubAccessMode" | "managedGithubAccess" | "repoSshPublicKey">;

/** A warning from preparing a bundle. Another kind of Git access may solve the problem. */
const GIT_ACCESS_WARNING = "git_lfs_without_repo_ssh";

/**
 * Changes how the machine reaches the project's Git hosts, and drops a bundle that was made for another kind of access.
 * Call it within `changeState`.
 */
export async function changeGitAccess(
  state: DesktopLocalPrepState,
  currentMessage: string,
  change: Partial<GitAccess>,
): Promise<void> {
  assertGitAccessEditingAllowed(state);
  if (getRepoSshBundleDecisionKey({ ...state, ...change }) !== getRepoSshBundleDecisionKey(state)) {
    clearPreparedBundleAfterBundleAffectingChange(state, "Git access");
  }
  const warnings = state.warnings.filter(({ code }) => code !== GIT_ACCESS_WARNING);
  Object.assign(state, change, { currentMessage, latestError: null, warnings });
}

/** Identifies the SSH access to the Git hosts. A bundle is valid only for the access that it was made for. */
export function getRepoSshBundleDecisionKey({ repoSshPublicKeyFingerprint, repoSshSetup }: SshAccess): string {
  const { convertHttpsOriginToSsh, host, hostKind, localVerificationStatus, sshRemoteUrl, status, targets } =
    repoSshSetup ?? {};
  return JSON.stringify([
    ...[status, hostKind, host, sshRemoteUrl, convertHttpsOriginToSsh === true, localVerificationStatus, targets],
    repoSshPublicKeyFingerprint,
  ]);
}
