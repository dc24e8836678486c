import { relative } from "node:path";
import { isBehindLink } from "../git/is-behind-link.ts";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { listIgnored } from "../project/list-ignored.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { groupByWorkingFolder } from "./find-owning-repo.ts";
import type { SetupArtifactSource } from "./setup-artifact-source.ts";

/**
 * Picks the env files for the review from those that a scan has found: the ones that git ignores, since tracked files
 * travel anyway, and those among the chosen files and folders outside the repositories.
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
  const byFolder = await groupByWorkingFolder(projectLayout, inProject);
  const eligible = await mapInParallel(byFolder, async ([owner, sources]) =>
    owner ? findIgnoredUntrackedFiles(owner.folder, sources) : sources.filter(isInChosenRootEntry),
  );
  return new Set(eligible.flat());

  function isInChosenRootEntry({ sourcePath }: SetupArtifactSource): boolean {
    const path = normalizeRepoRelativePath(relative(projectRoot, sourcePath));
    // Excludes files behind a link, which may belong to another project: only the link itself travels.
    return selectedProjectRootEntryRelPaths.includes(path.split("/")[0]!) && !isBehindLink(projectRoot, path);
  }
}

export async function isIgnoredUntrackedRepoFile({
  repoRoot,
  sourcePath,
}: {
  repoRoot: string;
  sourcePath: string;
}): Promise<boolean> {
  const [[owner] = []] = await groupByWorkingFolder({ repos: [{ repoRoot }] }, [{ sourcePath }]);
  return !!owner && (await findIgnoredUntrackedFiles(owner.folder, [{ sourcePath }])).length === 1;
}

async function findIgnoredUntrackedFiles<Source extends Pick<SetupArtifactSource, "sourcePath">>(
  folder: string,
  sources: readonly Source[],
): Promise<Source[]> {
  const toPath = ({ sourcePath }: Source) => normalizeRepoRelativePath(relative(folder, sourcePath));
  const paths = sources.map(toPath).filter(isSafeRelativePath);
  const ignored = await listIgnored(folder, paths).catch(() => new Set<string>());
  return sources.filter((source) => ignored.has(toPath(source)));
}
