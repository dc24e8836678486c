import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { verifyRepoSshAccess } from "../git-access/verify-repo-ssh-access.ts";
import { getRepoSshBundleDecisionKey } from "../state/change-git-access.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { toRedactedError } from "../state/redacted-error.ts";
import type { Sent, VerifyRepoSshRequest } from "./requests.ts";

export const REPO_SSH_VERIFY_TIMEOUT_MS = 30_000;

/** Finds out whether the person has given the account's key to the project's Git hosts. */
export function createVerifyRepoSshSetup({ repoSshVerifyTimeoutMs }: { repoSshVerifyTimeoutMs: number }) {
  return async function verifyRepoSshSetup(
    context: LocalPrepContext,
    { precheck }: Sent<VerifyRepoSshRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const { changeState, env, project } = context;
    return context.withLock(async () => {
      const asked = await context.requireState();
      const { repoSshSetup } = asked;
      if (repoSshSetup?.status !== "enabled") throw new Error("Enable repo SSH setup before verifying access.");
      if (!repoSshSetup.host || !repoSshSetup.sshRemoteUrl) {
        throw new Error("Repo SSH setup is missing a host or SSH remote URL.");
      }
      const key = await ensureGitRemoteSshKey(project);
      const failure = await verifyRepoSshAccess({
        env,
        key,
        place: project,
        repoSshSetup,
        timeoutMs: repoSshVerifyTimeoutMs,
      }).then(
        () => null,
        (error) => toRedactedError(error, "desktop_repo_ssh_verification_failed"),
      );

      return changeState((state) => {
        // Drops the result if the person chose something else meanwhile.
        if (getRepoSshBundleDecisionKey(state) !== getRepoSshBundleDecisionKey(asked) || !state.repoSshSetup) return;
        const status = !failure ? "verified" : precheck === true ? "pending" : "failed";
        state.repoSshSetup.localVerificationStatus = status;
        state.repoSshSetup.publicKeyPath = key.publicKeyPath;
        state.repoSshPublicKey = key.publicKey;
        state.repoSshPublicKeyFingerprint = key.publicKeyFingerprint;
        state.latestError = status === "failed" ? failure : null;
        state.currentMessage = MESSAGES[status];
        // A bundle that is being packed has the earlier status. Resetting the phase makes the client pack it again.
        const isNews = getRepoSshBundleDecisionKey(state) !== getRepoSshBundleDecisionKey(asked);
        if (isNews && state.phase === "packaging_bundle") state.phase = "awaiting_setup_review";
      });
    });
  };
}

const MESSAGES = {
  verified: "Repo SSH access was verified locally.",
  pending: "Add the Git-host SSH key, then verify access.",
  failed: "Repo SSH verification failed.",
};
