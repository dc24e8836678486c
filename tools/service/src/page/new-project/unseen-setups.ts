import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import { createInitJobFollower } from "../project-bundle/follow-init-job.ts";
import { localSetup, type SetupSnapshot } from "../project-setup/local-setup.ts";
import { localProjects } from "./local-projects.ts";

/** The projects that are followed here or shown by their own page, by their ids; each with what ends the following. */
const projects = new Map<string, () => void>();

/**
 * Does the client's part for the machines of begun projects while the person is elsewhere: they would wait for their key,
 * and the bundles would stay on this computer.
 */
export async function followUnseenSetups(): Promise<void> {
  for (const { repo } of await localProjects.listBegun()) if (!projects.has(repo.projectId)) follow(repo);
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
  let snapshot: SetupSnapshot;
  let isOver = false;
  let stopFollowing = () => {};
  const end = () => {
    isOver = true;
    stopFollowing();
    initJob.stop();
  };
  const take = (next: SetupSnapshot) => {
    snapshot = next;
    if (next.phase === "complete") end();
    else if (next.upload && !isOver) initJob.follow();
  };
  // The project's own page says what is wrong.
  const ask = (request: () => Promise<SetupSnapshot>) => request().then(take, () => {});
  const initJob = createInitJobFollower({ ask, onChange: () => {}, readSnapshot: () => snapshot, repo });
  projects.set(repo.projectId, end);
  stopFollowing = localSetup.follow({ repo }, take);
  void ask(() => localSetup.read({ repo }));
}
