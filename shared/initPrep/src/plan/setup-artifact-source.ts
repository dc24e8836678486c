import { homedir } from "node:os";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { isSafeRelativePath, normalizeRepoRelativePath, toGitSpelling } from "../project/copy-rules.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";

/** Where a file of the setup plan lies on this computer. */
export interface SetupArtifactSource {
  /** In the project's folder, or anywhere else. */
  scope: "repo" | "external";
  sourcePath: string;
  /** Where it goes in the project's folder; null outside. */
  targetPath: string | null;
}

/** Reads a path of the setup plan. The project's folder stands for all of its repositories. */
export function resolveSetupArtifactSource({
  entryPath,
  homeDir = homedir(),
  repoRoot,
}: {
  entryPath: string;
  homeDir?: string;
  /** The project's folder. */
  repoRoot: string;
}): SetupArtifactSource {
  const path = readText(entryPath);
  const isInHome = path.startsWith("~/");
  if (isInHome || (isAbsolute(path) && !isInFolder(repoRoot, path))) {
    const sourcePath = resolve(isInHome ? join(homeDir, path.slice(2)) : path);
    return { scope: "external", sourcePath, targetPath: null };
  }
  const targetPath = normalizeRepoRelativePath(isAbsolute(path) ? findWay(repoRoot, path) : path);
  if (!isSafeRelativePath(targetPath)) throw new Error(`Unsafe setup artifact path: ${entryPath}`);
  // Without a final "/", which would lead through a link.
  return { scope: "repo", sourcePath: resolve(repoRoot, targetPath), targetPath };
}

/** Null for a path that leads out of the project. */
export function resolveEnvFileArtifactSource({
  entryPath,
  homeDir,
  projectLayout,
}: {
  entryPath: string;
  homeDir?: string;
  projectLayout: Pick<DesktopProjectLayout, "projectRoot">;
}): SetupArtifactSource | null {
  try {
    return resolveSetupArtifactSource({ entryPath, homeDir, repoRoot: projectLayout.projectRoot });
  } catch {
    return null;
  }
}

/** By its path alone; the folder is in itself. */
export function isInFolder(folder: string, path: string): boolean {
  const way = findWay(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

function findWay(folder: string, path: string): string {
  return relative(toGitSpelling(folder), toGitSpelling(path));
}
