/*
 * Checks how lists of excluded paths are cleaned up, matched against paths and computed by
 * default. Most tests build their list with the exclude helper, so that the matcher gets it in the
 * normalized form it relies on: no leading slashes, and a trailing slash for folders only.
 */
import { expect, test } from "vitest";
import {
  classifyDesktopInitUntrackedDirectory,
  computeDefaultDesktopInitUntrackedExclusions,
  createDesktopInitUntrackedExclusionMatcher,
  normalizeDesktopInitBundleUntrackedExclusions,
  resolveDesktopInitAgentWorktreeSelectionDisposition,
  type UntrackedExclusionNode,
} from "./untracked-exclusions.ts";

const exclude = (...excludedPaths: string[]) => normalizeDesktopInitBundleUntrackedExclusions({ excludedPaths });

test("cleans up a list of excluded paths", () => {
  const paths = ["b", "a/", "a/", " ", "\\a\\ ", "/", "./x", "x/../../y", "//c//d//", "B"];
  // The two "a/" and "\a\ " become one entry. " " and "/" have no segments, and "./x" and
  // "x/../../y" are dropped for their dot segments rather than resolved. "B" comes before "b"
  // because sorting goes by character codes.
  expect(exclude(...paths)).toEqual({ version: 1, excludedPaths: ["B", "a/", "b", "c/d/"] });
  expect(normalizeDesktopInitBundleUntrackedExclusions(null)).toEqual({ version: 1, excludedPaths: [] });
});

test.each([
  [[], "must be an object"],
  [{}, "require an excludedPaths array"],
  [{ excludedPaths: [1] }, "paths must be strings"],
])("a malformed list is refused: %j", (value, message) => {
  expect(() => normalizeDesktopInitBundleUntrackedExclusions(value)).toThrow(message);
});

test("a folder's entry covers what lies in it, a file's entry only the file", () => {
  const { isExcluded } = createDesktopInitUntrackedExclusionMatcher(exclude("node_modules/", "api/.env", "a/b/"));
  const excluded = ["node_modules", "/node_modules/", "node_modules/x/y.txt", "api/.env", "a/b/c"];
  // Entries count from the project's root, so "web/node_modules" stays in. For "api/.env/x" the
  // matcher looks up "api/" and "api/.env/", but the entry has no trailing slash. An excluded
  // "a/b/" covers neither its parent "a" nor "a/bc".
  const included = ["node_modules2", "web/node_modules", "api/.env.local", "api/.env/x", "a", "a/bc", ""];
  // Comparing the filtered list with an empty one makes a failure name the paths that were judged
  // wrongly.
  expect(excluded.filter((path) => !isExcluded(path))).toEqual([]);
  expect(included.filter(isExcluded)).toEqual([]);
  expect(createDesktopInitUntrackedExclusionMatcher(null).isExcluded("")).toBe(false);
});

// Names are checked before the count, so "coverage" keeps its own reason despite 5000 files. They
// are case-sensitive, and the limit itself is not yet heavy: 1000 files pass, 1001 don't.
test.each([
  ["node_modules", 3, true, true, "Dependency, cache, or build directory"],
  ["coverage", 5000, true, false, "Build output directory"],
  ["Node_Modules", 1000, false, false, null],
  ["src", 1001, true, false, "Large directory (1,001 files)"],
])("classifies a folder %s with %i files", (name, descendantFileCount, heavy, autoExclude, heavyReason) => {
  const classification = classifyDesktopInitUntrackedDirectory({ name, descendantFileCount });
  expect(classification).toEqual({ heavy, autoExclude, heavyReason });
});

test("the default exclusions list a folder but nothing within it, and also single files", () => {
  // A path that ends in "venv" stands for a file here, so "web/venv" must be listed without a
  // trailing slash.
  const node = (path: string, autoExclude: boolean, ...children: UntrackedExclusionNode[]): UntrackedExclusionNode => ({
    kind: path.endsWith("venv") ? "file" : "directory",
    path,
    autoExclude,
    children,
  });
  // "web" isn't excluded, so its children are visited. "dist" is, so "dist/node_modules" is never
  // reached and adds no redundant entry.
  const roots = [
    node("web", false, node("web/venv", true), node("web/src", false)),
    node("dist", true, node("dist/node_modules", true)),
  ];
  expect(computeDefaultDesktopInitUntrackedExclusions(roots).excludedPaths).toEqual(["dist/", "web/venv"]);
});

// Both worktree folders must be excluded, or the answer is "explicitly_included", as in the second
// row. An entry for the whole repository, "api/", covers both. Entries at the root say nothing
// about a repository in "api".
test.each([
  ["", [".claude/worktrees/", ".codex/worktrees/"], "default_excluded"],
  ["", [".claude/worktrees/"], "explicitly_included"],
  ["/api/", ["api/"], "default_excluded"],
  ["api", [".claude/worktrees/", ".codex/worktrees/"], "explicitly_included"],
])("in the repository %j, the exclusions %j make agents' worktrees %s", (repoDisplayPathPrefix, paths, disposition) => {
  const exclusions = exclude(...paths);
  expect(resolveDesktopInitAgentWorktreeSelectionDisposition({ exclusions, repoDisplayPathPrefix })).toBe(disposition);
});
