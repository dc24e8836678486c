import { relative } from "node:path";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { listIgnored } from "../project/list-ignored.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { isInFolder, type SetupArtifactSource } from "./setup-artifact-source.ts";

/** Those files that a scan took for env files which git leaves behind. What git knows travels anyway. */
export async function findEligibleAgentEnvFileSources({
  projectLayout,
  resolvedSources,
}: {
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  resolvedSources: readonly SetupArtifactSource[];
}): Promise<Set<SetupArtifactSource>> {
  const inProject = resolvedSources.filter(({ scope }) => scope === "repo");
  const byRepo = Map.groupBy(inProject, ({ sourcePath }) => findOwningProjectLayoutRepo(projectLayout, sourcePath));
  const eligible = await mapInParallel([...byRepo], async ([repo, sources]) =>
    repo ? findIgnoredUntrackedRepoFiles(repo.repoRoot, sources) : [],
  );
  return new Set(eligible.flat());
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
  const toPath = ({ sourcePath }: Source) => normalizeRepoRelativePath(relative(repoRoot, sourcePath));
  const paths = sources.map(toPath).filter(isSafeRelativePath);
  const ignored = await listIgnored(repoRoot, paths).catch(() => new Set<string>());
  return sources.filter((source) => ignored.has(toPath(source)));
}
