import { isAbsolute } from "node:path";
import { isTextList } from "@orvane/forgebay-core/read-value";
import type { ProjectRepoDiscovery } from "./discover-project-repos.ts";
import { followChosenRepos } from "./follow-chosen-repos.ts";
import type { ProjectRepoInventory } from "./project-repo-inventory.ts";

/** The distinct paths in order; null stands for every repository. */
export function normalizeProjectRepoRelPathSelection(
  selectedRepoRelPaths: readonly string[] | null | undefined,
): string[] | null {
  if (!selectedRepoRelPaths) return null;
  return [...new Set(selectedRepoRelPaths.map(normalizeRelPath))].sort((a, b) => a.localeCompare(b));
}

/** Reads a selection from a page. Null if there isn't one. */
export function normalizeSelectedProjectRepoRelPaths(value: unknown): string[] | null {
  if (value === null || value === undefined) return null;
  if (!isTextList(value)) {
    throw new Error("Desktop local prep selected repos are invalid.");
  }
  return normalizeProjectRepoRelPathSelection(value);
}

/** The new selection, else what is left of the last one, else all repositories without private files. */
export function resolveSelectedProjectRepoRelPaths({
  discovery: { projectRootIsGitRepo, repos },
  existingInventory,
  selectedRepoRelPaths,
}: {
  discovery: ProjectRepoDiscovery;
  existingInventory: ProjectRepoInventory | null;
  selectedRepoRelPaths: readonly string[] | null;
}): { missing: "error" | "ignore"; selectedRepoRelPaths: string[] | null } {
  const selected = normalizeProjectRepoRelPathSelection(selectedRepoRelPaths);
  if (selected) return { missing: "error", selectedRepoRelPaths: selected };
  if (projectRootIsGitRepo) return { missing: "error", selectedRepoRelPaths: null };
  const kept = followChosenRepos(existingInventory?.repos ?? [], repos).foundRelPaths;
  if (kept.length > 0) return { missing: "ignore", selectedRepoRelPaths: kept };
  const harmless = repos.filter(({ isPersonal }) => !isPersonal).map(({ relPath }) => relPath);
  return { missing: "ignore", selectedRepoRelPaths: harmless.length < repos.length ? harmless : null };
}

/** Returns the discovery with only the selected repositories. */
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
  // The selected paths are unified, so these are, too: a folder's name may hold a backslash, or blanks at its ends.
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
