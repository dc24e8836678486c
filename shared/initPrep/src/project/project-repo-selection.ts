import { isAbsolute } from "node:path";
import type { ProjectRepoDiscovery } from "./discover-project-repos.ts";

/** The distinct paths in order; null stands for every repository. */
export function normalizeProjectRepoRelPathSelection(
  selectedRepoRelPaths: readonly string[] | null | undefined,
): string[] | null {
  if (!selectedRepoRelPaths) return null;
  return [...new Set(selectedRepoRelPaths.map(normalizeRelPath))].sort((a, b) => a.localeCompare(b));
}

/** The discovery with the selected repositories alone. */
export function applyProjectRepoSelection({
  discovery,
  missing = "error",
  selectedRepoRelPaths,
}: {
  discovery: ProjectRepoDiscovery;
  /** What to do about selected paths where no repository was found. */
  missing?: "error" | "ignore";
  selectedRepoRelPaths: readonly string[] | null;
}): ProjectRepoDiscovery {
  const selected = normalizeProjectRepoRelPathSelection(selectedRepoRelPaths);
  if (!selected) return discovery;
  // A folder's name may itself hold a backslash or outer blanks.
  const found = new Set(discovery.repos.map((repo) => unifyPath(repo.relPath)));
  const lost = selected.filter((relPath) => !found.has(relPath));
  if (missing === "error" && lost.length > 0) {
    throw new Error(`Selected project repos were not found: ${lost.join(", ")}.`);
  }
  return { ...discovery, repos: discovery.repos.filter((repo) => selected.includes(unifyPath(repo.relPath))) };
}

function normalizeRelPath(selectedPath: string): string {
  const path = unifyPath(selectedPath);
  if (path === ".") return path;
  if (!path || isAbsolute(path)) throw new Error("Selected project repo paths must be relative.");
  if (path.split("/").some((segment) => ["", ".", ".."].includes(segment))) {
    throw new Error("Selected project repo paths must be normalized.");
  }
  return path;
}

function unifyPath(path: string): string {
  return path.trim().replaceAll("\\", "/");
}
