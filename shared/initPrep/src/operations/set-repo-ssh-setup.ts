import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import { readRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import {
  buildSkippedRepoSshSetup,
  describeRepoSshTarget,
  type RepoSshSetup,
  type RepoSshTarget,
  resolveRepoSshTargets,
} from "../git-access/repo-ssh-setup.ts";
import { assertGitAccessEditingAllowed } from "../state/assert-git-access-editing-allowed.ts";
import { changeGitAccess } from "../state/change-git-access.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { createDesktopInitRequestValidationError } from "../state/request-validation-error.ts";
import type { RepoSshRequest, Sent } from "./requests.ts";

/** Stores whether the machine reaches the project's Git hosts with the account's SSH key. Creates the key if needed. */
export async function setRepoSshSetup(
  context: LocalPrepContext,
  { convertHttpsOriginToSsh, enabled, repositories }: Sent<RepoSshRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const { changeState, project, repo } = context;
  return context.withLock(async () => {
    assertGitAccessEditingAllowed(await context.requireState());
    const targets = await resolveTargets(context, repositories);
    const origin = describeRepoSshTarget({ ...repo, relPath: "." }, convertHttpsOriginToSsh === true);
    const [first] = targets ?? [origin];
    const isForGithub = (targets ?? [origin]).some(({ hostKind }) => hostKind === "github");
    const github = isForGithub && ({ githubAccessMode: "ssh", managedGithubAccess: null } as const);

    if (enabled !== true || !first?.host) {
      return changeState((state) =>
        changeGitAccess(state, "Repo SSH setup will be skipped.", {
          ...github,
          repoSshSetup: buildSkippedRepoSshSetup(repo),
          repoSshPublicKey: null,
          repoSshPublicKeyFingerprint: null,
        }),
      );
    }
    const { publicKey, publicKeyFingerprint, publicKeyPath } = await ensureGitRemoteSshKey(project);
    const { relPath: _relPath, ...access } = first;
    return changeState((state) =>
      changeGitAccess(state, "Add the Git-host SSH key, then verify access.", {
        ...github,
        repoSshSetup: {
          status: "enabled",
          ...access,
          ...(targets && { targets }),
          localVerificationStatus: isVerified(state, access, targets, publicKeyFingerprint) ? "verified" : "pending",
          publicKeyPath,
          privateKeyBundlePath: null,
        },
        repoSshPublicKey: publicKey,
        repoSshPublicKeyFingerprint: publicKeyFingerprint,
      }),
    );
  });
}

/** Returns null if the setup is for the project's own origin. */
async function resolveTargets(context: LocalPrepContext, repositories: unknown): Promise<RepoSshTarget[] | null> {
  if (repositories === null || repositories === undefined) return null;
  if (!Array.isArray(repositories)) {
    throw createDesktopInitRequestValidationError("Desktop local prep selected repos are invalid.");
  }
  return resolveRepoSshTargets({
    repositories: repositories.map(readRecord).map((entry) => ({ ...entry, path: String(entry.path) })),
    projectLayout: await context.claimLayout(),
  });
}

/** Whether the same access with the same key has been verified before. */
function isVerified(
  { repoSshPublicKeyFingerprint, repoSshSetup }: DesktopLocalPrepState,
  { host, sshRemoteUrl }: Pick<RepoSshSetup, "host" | "sshRemoteUrl">,
  targets: RepoSshTarget[] | null,
  publicKeyFingerprint: string,
): boolean {
  return (
    repoSshSetup?.status === "enabled" &&
    repoSshSetup.localVerificationStatus === "verified" &&
    repoSshSetup.host === host &&
    repoSshSetup.sshRemoteUrl === sshRemoteUrl &&
    JSON.stringify(repoSshSetup.targets ?? null) === JSON.stringify(targets) &&
    repoSshPublicKeyFingerprint === publicKeyFingerprint
  );
}
