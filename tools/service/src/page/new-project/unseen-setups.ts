import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { client } from "../client.ts";
import { createInitJobFollower } from "../project-bundle/follow-init-job.ts";
import { isOnItsWay } from "../project-setup/is-on-its-way.ts";

/** The projects that are followed here or shown by their own page, by their ids; each with what ends the following. */
const projects = new Map<string, () => void>();

/**
 * Does the client's part for the machines of begun projects while the person is elsewhere: they would wait for their key,
 * and the bundles would stay on this computer.
 */
export async function followUnseenSetups(): Promise<void> {
  const begun = await client.desktopOnboarding!.listInProgressSetups();
  for (const { repo } of begun) if (!projects.has(repo.projectId)) follow(repo);
}

/** Leaves a project to its own page, until the returned function is called. */
export function leaveToPage(repo: RepoIdentity): () => void {
  const { projectId } = repo;
  projects.get(projectId)?.();
  const nothing = () => {};
  projects.set(projectId, nothing);
  return () => projects.get(projectId) === nothing && follow(repo);
}

/** For another account, to which none of them belongs. */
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
  // The project's own page says what is wrong.
  const ask = (request: () => Promise<AnyLocalPrepSnapshot>) => request().then(take, () => {});
  const initJob = createInitJobFollower({ ask, onChange: () => {}, readSnapshot: () => snapshot, repo });
  projects.set(repo.projectId, end);
  stopFollowing = desktopInit.subscribeLocalPrepSnapshot(take, { projectId: repo.projectId });
  void ask(() => desktopInit.getLocalPrepSnapshot({ repo }));
}
