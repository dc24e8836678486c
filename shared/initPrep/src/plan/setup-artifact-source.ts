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
  /** The file's path from the project's folder; null if it lies outside. */
  targetPath: string | null;
}

/** Reads a path of the setup plan. Relative paths begin at the project's folder, not at a repository. */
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
  // `resolve` drops a final "/", with which even `lstat` would follow a link.
  return { scope: "repo", sourcePath: resolve(repoRoot, targetPath), targetPath };
}

/** Like `resolveSetupArtifactSource`, but returns null for an unsafe path. */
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

/** Compares only the paths, and follows no links. The folder counts as being in itself. */
export function isInFolder(folder: string, path: string): boolean {
  const way = findWay(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

function findWay(folder: string, path: string): string {
  return relative(toGitSpelling(folder), toGitSpelling(path));
}
