/*
 * Checks which entries of a project folder travel along with its repositories. The first two tests
 * run the selection on a fixed list, without touching the disk. The others build real folders, or
 * call the path and copy rules directly.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { isSafeRelativePath, shouldCopyDesktopInitPath } from "./copy-rules.ts";
import { discoverProjectRepos } from "./discover-project-repos.ts";
import {
  discoverDesktopProjectRootEntries,
  type ProjectRootEntry,
  resolveDesktopProjectRootEntrySelection,
} from "./project-root-entries.ts";

/**
 * The names with a backslash and outer blanks show that known names are matched exactly. Only
 * "nested" has a caution, so only it is left out by default.
 */
const availableEntries: ProjectRootEntry[] = ["a", "b\\c", " d ", "nested"].map((relPath) => ({
  kind: "directory",
  relPath,
  skippedRepoReason: null,
  caution: relPath === "nested" ? "A linked worktree" : null,
}));
const select = (options: Omit<Parameters<typeof resolveDesktopProjectRootEntrySelection>[0], "availableEntries">) =>
  resolveDesktopProjectRootEntrySelection({ availableEntries, ...options });

// Results follow the order of the available entries, not of the choice. "/a" isn't a known name,
// so it is normalized to "a", while " d " is known and keeps its blanks. An empty choice is still
// a choice and wins over the earlier one.
test.each([
  ["by default", {}, ["a", "b\\c", " d "]],
  [
    "by their exact names, in any order",
    { selectedRelPaths: ["nested", " d ", "b\\c", "/a"] },
    ["a", "b\\c", " d ", "nested"],
  ],
  ["from an earlier choice, partly gone", { persistedSelectedRelPaths: ["gone", "a"] }, ["a"]],
  ["none, if none is chosen", { selectedRelPaths: [], persistedSelectedRelPaths: ["a"] }, []],
])("selects entries: %s", (_case, options, expected) => {
  expect(select(options)).toEqual(expected);
});

// In the first case "a" exists, so the message names only the other two.
test.each([
  [["gone", "a", "lost"], "Selected project root entries were not found: gone, lost."],
  [["x/y"], "must be direct child paths"],
  [["."], "must be direct child paths"],
  [["../x"], "must be direct child paths"],
  [["/"], "must be direct child paths"],
  ["a", "must be a list of paths"],
  [[1], "must be a list of paths"],
])("a choice of %j is refused", (selectedRelPaths, message) => {
  expect(() => select({ selectedRelPaths })).toThrow(message);
});

test("what may hold keys or sessions stays out of a project until somebody chooses it", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("api");
  const userDataPath = join(root, "apps/client/data");
  write({ ".npmrc": "", ".ssh/id": "", "apps/other": "", "Library/Cookies/x": "", "notes/x": "", Makefile: "" });
  mkdirSync(userDataPath, { recursive: true });
  const choose = async (homeDir: string) => {
    const discovery = await discoverProjectRepos(root);
    const entries = await discoverDesktopProjectRootEntries({ discovery, places: { homeDir, userDataPath } });
    return resolveDesktopProjectRootEntrySelection({ availableEntries: entries });
  };
  // The project is the home folder here, so .npmrc, .ssh and Library stay out. So does apps, which
  // contains the client's data; api is missing because it is a repository.
  expect(await choose(root)).toEqual(["Makefile", "notes"]);
  // With the home folder moved to notes, that entry stays out instead, and the dot files and
  // Library travel. The data folder hasn't moved, so apps is still left out.
  expect(await choose(join(root, "notes"))).toEqual([".npmrc", ".ssh", "Library", "Makefile"]);
});

test("a safe path never leads out of its folder", () => {
  const safe = ["a", "/a/", "a/../b", "a\\b", "..a", "."];
  // What counts is whether a path climbs above its start at any point: "a/../../etc" goes one down
  // and two up, whereas "a/../b" above only returns to the start. Backslashes separate folders as
  // well.
  const unsafe = ["", "/", "..", "../a", "a/../../etc", "a\\..\\..\\b", "./.."];
  expect(safe.filter((path) => !isSafeRelativePath(path))).toEqual([]);
  expect(unsafe.filter(isSafeRelativePath)).toEqual([]);
});

test("build folders and the ._ files of macOS aren't copied", async () => {
  const { root, write } = createTestProject();
  write({ "._a": "\0\x05\x16\x07\0\x02\0\0rest", "._b": "\0\x05\x16\x07" });
  const shouldCopy = (path: string) =>
    shouldCopyDesktopInitPath({ candidatePath: `${root}/${path}`, sourceRoot: root });
  const paths = ["._a", "._b", "._missing", "src/dist/x", "distant", "a/.git"];
  // A name beginning with "._" isn't enough: "._b" breaks off early and "._missing" doesn't exist,
  // yet both pass. "dist" counts as a whole folder name at any depth, so "distant" passes.
  expect(await Promise.all(paths.map(shouldCopy))).toEqual([false, true, true, false, true, false]);
});
