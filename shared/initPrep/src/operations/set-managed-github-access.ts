import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { buildManagedGithubAccessForProjectLayout } from "../git-access/managed-github-access.ts";
import { buildSkippedRepoSshSetup } from "../git-access/repo-ssh-setup.ts";
import { assertGitAccessEditingAllowed } from "../state/assert-git-access-editing-allowed.ts";
import { changeGitAccess } from "../state/change-git-access.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { ManagedGithubRequest, Sent } from "./requests.ts";

/**
 * Stores whether the machine reaches GitHub through the person's connection with the service. That connection may still
 * have to be made.
 */
export async function setManagedGithubAccess(
  context: LocalPrepContext,
  { enabled, githubAccessMode, githubConnectionId, repositories, selectedRepoRelPaths }: Sent<ManagedGithubRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  return context.withLock(async () => {
    assertGitAccessEditingAllowed(await context.requireState());
    if (enabled === true) {
      const projectLayout = await context.claimLayout({ selectedRepoRelPaths });
      const managedGithubAccess = buildManagedGithubAccessForProjectLayout({
        githubConnectionId,
        inventoryRepositories: repositories,
        projectLayoutRepos: projectLayout.repos,
      });
      return context.changeState((state) =>
        changeGitAccess(state, "Automatic GitHub push and pull access is ready.", {
          ...(state.repoSshSetup?.hostKind === "github" && {
            ...WITHOUT_SSH,
            repoSshSetup: buildSkippedRepoSshSetup(context.repo),
          }),
          githubAccessMode: "managed",
          managedGithubAccess,
        }),
      );
    }
    const isManaged = githubAccessMode === "managed";
    const message = isManaged
      ? "Automatic GitHub access is selected and needs connection setup."
      : "Automatic GitHub access will be skipped.";
    return context.changeState((state) =>
      changeGitAccess(state, message, {
        ...(isManaged && state.repoSshSetup?.hostKind === "github" && WITHOUT_SSH),
        githubAccessMode: isManaged ? "managed" : "ssh",
        managedGithubAccess: null,
      }),
    );
  });
}

const WITHOUT_SSH = { repoSshSetup: null, repoSshPublicKey: null, repoSshPublicKeyFingerprint: null };
