import { relative } from "node:path";
import { inspectGit } from "../git/inspection-git.ts";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { isInFolder, type SetupArtifactSource } from "./setup-artifact-source.ts";

/** Whether a file that a scan took for an env file is one that git leaves behind. What git knows travels anyway. */
export async function isEligibleAgentEnvFileSource({
  projectLayout,
  resolvedSource: { scope, sourcePath },
}: {
  projectLayout: Pick<DesktopProjectLayout, "repos">;
  resolvedSource: SetupArtifactSource;
}): Promise<boolean> {
  const repo = scope === "repo" ? findOwningProjectLayoutRepo(projectLayout, sourcePath) : null;
  return !!repo && isIgnoredUntrackedRepoFile({ repoRoot: repo.repoRoot, sourcePath });
}

/** The innermost repository around a path. */
export function findOwningProjectLayoutRepo(
  { repos }: Pick<DesktopProjectLayout, "repos">,
  sourcePath: string,
): DesktopProjectLayoutRepo | null {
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
  const path = normalizeRepoRelativePath(relative(repoRoot, sourcePath));
  if (!isSafeRelativePath(path)) return false;
  // It fails for tracked files, too, and for those behind a link, which lie elsewhere.
  return inspectGit(repoRoot, ["check-ignore", "--quiet", "--", path]).then(
    () => true,
    () => false,
  );
}
