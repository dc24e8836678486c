import { relative } from "node:path";
import { isBehindLink } from "../git/is-behind-link.ts";
import { listWorkingFolders } from "../local-work/working-folders.ts";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { listIgnored } from "../project/list-ignored.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { isInFolder, type SetupArtifactSource } from "./setup-artifact-source.ts";

/**
 * Those files that a scan took for env files which git leaves behind, what git knows travels anyway, and those beside the
 * repositories that lie in what was chosen there.
 */
export async function findEligibleAgentEnvFileSources({
  projectLayout,
  resolvedSources,
}: {
  projectLayout: Pick<DesktopProjectLayout, "projectRoot" | "repos" | "selectedProjectRootEntryRelPaths">;
  resolvedSources: readonly SetupArtifactSource[];
}): Promise<Set<SetupArtifactSource>> {
  const { projectRoot, selectedProjectRootEntryRelPaths } = projectLayout;
  const inProject = resolvedSources.filter(({ scope }) => scope === "repo");
  const byRepo = Map.groupBy(inProject, ({ sourcePath }) => findOwningProjectLayoutRepo(projectLayout, sourcePath));
  const eligible = await mapInParallel([...byRepo], async ([repo, sources]) =>
    repo ? findIgnoredUntrackedRepoFiles(repo.repoRoot, sources) : sources.filter(isInChosenRootEntry),
  );
  return new Set(eligible.flat());

  function isInChosenRootEntry({ sourcePath }: SetupArtifactSource): boolean {
    const path = normalizeRepoRelativePath(relative(projectRoot, sourcePath));
    // Another project's may lie behind a link. That travels as a link.
    return selectedProjectRootEntryRelPaths.includes(path.split("/")[0]!) && !isBehindLink(projectRoot, path);
  }
}

/** The innermost repository around a path. */
export function findOwningProjectLayoutRepo<Repo extends Pick<DesktopProjectLayoutRepo, "repoRoot">>(
  { repos }: { repos: readonly Repo[] },
  sourcePath: string,
): Repo | null {
  const owners = repos.filter(({ repoRoot }) => isInFolder(repoRoot, sourcePath));
  return owners.sort((a, b) => b.repoRoot.length - a.repoRoot.length)[0] ?? null;
}

export async function isIgnoredUntrackedRepoFile({
  repoRoot,
  sourcePath,
}: {
  repoRoot: string;
  sourcePath: string;
}): Promise<boolean> {
  return (await findIgnoredUntrackedRepoFiles(repoRoot, [{ sourcePath }])).length === 1;
}

async function findIgnoredUntrackedRepoFiles<Source extends Pick<SetupArtifactSource, "sourcePath">>(
  repoRoot: string,
  sources: readonly Source[],
): Promise<Source[]> {
  // Git says nothing of what lies in a submodule, unless it is asked there.
  const folders = await listWorkingFolders(repoRoot);
  const findFolder = ({ sourcePath }: Source) =>
    folders.findLast(({ folder }) => isInFolder(folder, sourcePath))?.folder ?? repoRoot;
  const found = await mapInParallel([...Map.groupBy(sources, findFolder)], async ([folder, owned]) => {
    const toPath = ({ sourcePath }: Source) => normalizeRepoRelativePath(relative(folder, sourcePath));
    const paths = owned.map(toPath).filter(isSafeRelativePath);
    const ignored = await listIgnored(folder, paths).catch(() => new Set<string>());
    return owned.filter((source) => ignored.has(toPath(source)));
  });
  return found.flat();
}
