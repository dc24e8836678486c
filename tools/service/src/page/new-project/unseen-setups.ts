import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { client } from "../client.ts";
import { createInitJobFollower } from "../project-bundle/follow-init-job.ts";
import { isOnItsWay } from "../project-setup/is-on-its-way.ts";

/** By project id, functions that stop following the project. They do nothing while its own page follows it. */
const projects = new Map<string, () => void>();

/**
 * Has the client do its part for the machines of begun projects while the person is elsewhere. Otherwise, the machines
 * would wait for their key, and the bundles would stay on this computer.
 */
export async function followUnseenSetups(): Promise<void> {
  const begun = await client.desktopOnboarding!.listInProgressSetups();
  for (const { repo } of begun) if (!projects.has(repo.projectId)) follow(repo);
}

/** Stops following a project while its own page follows it. The returned function starts again. */
export function leaveToPage(repo: RepoIdentity): () => void {
  const { projectId } = repo;
  projects.get(projectId)?.();
  const nothing = () => {};
  projects.set(projectId, nothing);
  return () => projects.get(projectId) === nothing && follow(repo);
}

/** Stops following all projects. Call it when the account changes: none of them belongs to the new one. */
export function forgetUnseenSetups(): void {
  for (const end of projects.values()) end();
  projects.clear();
}

function follow(repo: RepoIdentity): void {
  const desktopInit = client.desktopInit!;
  let snapshot: DesktopLocalPrepSnapshot;
  let isOver = false;
  let stopFollowing = () => {};
  const end = () => {
    isOver = true;
    stopFollowing();
    initJob.stop();
  };
  const take = (next: AnyLocalPrepSnapshot) => {
    if (!isOnItsWay(next)) return;
    snapshot = next;
    if (next.phase === "complete") end();
    else if (!isOver) initJob.follow();
  };
  // Ignores failures: the project's own page shows them.
  const ask = (request: () => Promise<AnyLocalPrepSnapshot>) => request().then(take, () => {});
  const initJob = createInitJobFollower({ ask, onChange: () => {}, readSnapshot: () => snapshot, repo });
  projects.set(repo.projectId, end);
  stopFollowing = desktopInit.subscribeLocalPrepSnapshot(take, { projectId: repo.projectId });
  void ask(() => desktopInit.getLocalPrepSnapshot({ repo }));
}
