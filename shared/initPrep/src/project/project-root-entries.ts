import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { isTextList } from "@orvane/forgebay-core/read-value";
import {
  isSafeRelativePath,
  normalizeRepoRelativePath,
  shouldCopyDesktopInitPath,
  toGitSpelling,
} from "./copy-rules.ts";
import type { ProjectRepoDiscovery, SkippedRepo } from "./discover-project-repos.ts";
import { createPersonalNameTest, type PersonalPlaces } from "./personal-places.ts";

/** What lies directly in a project folder beside its repositories. */
export interface ProjectRootEntry {
  kind: "directory" | "symlink" | "file";
  relPath: string;
  /** Why discovery left out this repository. Null for all other entries. */
  skippedRepoReason: SkippedRepo["reason"] | null;
  /** Tells people why the entry travels only if they choose it. Null for what travels by default. */
  caution: string | null;
}

/** The entries that may travel, sorted by name. A project whose root is a repository has none. */
export async function discoverDesktopProjectRootEntries({
  discovery: { projectRoot, projectRootIsGitRepo, repos, skippedRepos },
  places = {},
}: {
  discovery: ProjectRepoDiscovery;
  places?: PersonalPlaces;
}): Promise<ProjectRootEntry[]> {
  if (projectRootIsGitRepo) return [];
  const repoNames = new Set(repos.map(({ relPath }) => relPath));
  const skipped = new Map(skippedRepos.map((repo) => [repo.relPath, repo]));
  const isPersonal = await createPersonalNameTest(projectRoot, places);
  const entries: ProjectRootEntry[] = [];
  for (const entry of await readdir(projectRoot, { withFileTypes: true })) {
    const name = toGitSpelling(entry.name);
    if (repoNames.has(name)) continue;
    if (!(await shouldCopyDesktopInitPath({ candidatePath: join(projectRoot, name), sourceRoot: projectRoot })))
      continue;
    const repo = skipped.get(name);
    const caution = repo ? describeSkippedRepo(repo) : (await isPersonal(name)) ? PERSONAL_CAUTION : null;
    entries.push({ kind: readKind(entry), relPath: name, skippedRepoReason: repo?.reason ?? null, caution });
  }
  return entries.sort((a, b) => a.relPath.localeCompare(b.relPath));
}

/** Tells people why something doesn't travel by default. */
export const PERSONAL_CAUTION = "May hold keys, passwords or sessions.";

function describeSkippedRepo({ detail = "", reason }: SkippedRepo): string {
  return reason === "unreadable"
    ? `Git can't use this repository. ${detail}`
    : "A linked worktree. Choose it by itself for a machine of its own.";
}

/** The chosen names, in the order of `availableEntries`. */
export function resolveDesktopProjectRootEntrySelection({
  availableEntries,
  persistedSelectedRelPaths = null,
  selectedRelPaths = null,
}: {
  availableEntries: readonly ProjectRootEntry[];
  /** An earlier choice; what is gone by now is left out. */
  persistedSelectedRelPaths?: unknown;
  /** The current choice. Throws if anything in it is missing. */
  selectedRelPaths?: unknown;
}): string[] {
  const available = new Set(availableEntries.map(({ relPath }) => relPath));
  const selected = normalizeNames(selectedRelPaths, available);
  const missing = selected?.filter((name) => !available.has(name)) ?? [];
  if (missing.length > 0) throw new Error(`Selected project root entries were not found: ${missing.join(", ")}.`);

  const chosen = selected ?? normalizeNames(persistedSelectedRelPaths, available);
  return availableEntries
    .filter(({ caution, relPath }) => (chosen ? chosen.includes(relPath) : caution === null))
    .map(({ relPath }) => relPath);
}

/** Names in `known` are taken as they are: a file's name may hold a backslash or outer blanks. */
function normalizeNames(names: unknown, known: ReadonlySet<string>): string[] | null {
  if (names === null || names === undefined) return null;
  if (!isTextList(names)) {
    throw new Error("Selected project root entries must be a list of paths.");
  }
  const normalized = names.map((name) => (known.has(name) ? name : normalizeName(name)));
  return [...new Set(normalized)].sort((a, b) => a.localeCompare(b));
}

function normalizeName(text: string): string {
  const name = normalizeRepoRelativePath(text.trim());
  if (!isSafeRelativePath(name) || name.includes("/") || name === ".") {
    throw new Error("Selected project root entries must be direct child paths.");
  }
  return name;
}

function readKind(entry: Dirent): ProjectRootEntry["kind"] {
  if (entry.isDirectory()) return "directory";
  return entry.isSymbolicLink() ? "symlink" : "file";
}
