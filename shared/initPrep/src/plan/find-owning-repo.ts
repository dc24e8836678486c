import { listWorkingFolders, type WorkingFolder } from "../local-work/working-folders.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { isInFolder } from "./setup-artifact-source.ts";

/** The innermost repository around a path. */
export function findOwningProjectLayoutRepo<Repo extends Pick<DesktopProjectLayoutRepo, "repoRoot">>(
  { repos }: { repos: readonly Repo[] },
  sourcePath: string,
): Repo | null {
  const owners = repos.filter(({ repoRoot }) => isInFolder(repoRoot, sourcePath));
  return owners.sort((a, b) => b.repoRoot.length - a.repoRoot.length)[0] ?? null;
}

/** Groups files by the working folder in which they lie, which may be a submodule's. Null stands for none. */
export async function groupByWorkingFolder<File extends { sourcePath: string }>(
  projectLayout: Parameters<typeof findOwningProjectLayoutRepo>[0],
  files: readonly File[],
): Promise<[WorkingFolder | null, File[]][]> {
  const byRepo = Map.groupBy(files, ({ sourcePath }) => findOwningProjectLayoutRepo(projectLayout, sourcePath));
  const groups = await mapInParallel([...byRepo], async ([repo, owned]) => {
    const folders = repo ? await listWorkingFolders(repo.repoRoot) : [];
    // Inner folders come after those around them.
    const findOwner = ({ sourcePath }: File) =>
      folders.findLast(({ folder }) => isInFolder(folder, sourcePath)) ?? null;
    return [...Map.groupBy(owned, findOwner)];
  });
  return groups.flat();
}
