/*
 * Tests what is reported as staying behind when a project travels: cut-off history, nested
 * repositories, unfinished git operations and untracked files in stashes. Most tests put real
 * repositories into such a state and ask `findLeftHere` or `findLeftHereWarnings`. The last one
 * needs no repository, as it checks just the wording made from finished lists.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { findLeftHere, findLeftHereWarnings } from "./find-left-here.ts";
import { buildLeftHereWarnings, createLeftHere } from "./left-here.ts";

/**
 * A project with nothing in it. Each test spreads it first, then overrides the fields it is about.
 */
const ALONE = {
  missing: { repoRelPaths: [], rootEntryRelPaths: [] },
  projectRoot: "",
  selectedProjectRootEntryRelPaths: [],
};

test("warns about repositories whose history or changes stay here", async () => {
  const { root, createRepo, git } = createTestProject();
  createRepo("full");
  git("full", "commit", "--quiet", "--allow-empty", "--message=Second");
  for (const name of ["a", "b"]) git(".", "clone", "--quiet", "--depth=1", `file://${root}/full`, name);
  const repo = (name: string, relPath = name, rootCommit: string | null = "1") => ({
    ...{ displayName: name, relPath, repoRoot: join(root, name), rootCommit },
  });
  const warn = async (...repos: ReturnType<typeof repo>[]) =>
    (await findLeftHereWarnings({ ...ALONE, repos })).map(({ message }) => message);
  expect(await warn(repo("full"))).toEqual([]);
  expect(await warn(repo("a", "."), repo("full"))).toEqual(["Shallow repository: a."]);
  // The names come in the order of the repositories, not sorted.
  expect(await warn(repo("b"), repo("a"))).toEqual(["Shallow repositories: b, a."]);
  createRepo("c");
  git("c", "switch", "--quiet", "--orphan", "fresh");
  git(".", "init", "--quiet", "new");
  // Both lack a commit on their current branch, but c still has its first branch, which would stay
  // behind. In "new" there is nothing to lose, so it isn't named.
  expect(await warn(repo("c", "c", null), repo("new", "new", null))).toEqual([
    "The current branch has no commit yet in c. Commit there first to take all branches along.",
  ]);

  // The setting alone brings the warning; no file has to use the filter.
  git("full", "config", "filter.git-crypt.clean", "cat");
  expect(await warn(repo("full"))).toEqual([expect.stringContaining("as they were committed in full.")]);
});

test("names the repositories in plain folders that travel", async () => {
  const { root, createRepo } = createTestProject();
  for (const repo of ["group/api", "group/dist", "group/deep/er"]) createRepo(repo);
  const { nested } = await findLeftHere({
    ...ALONE,
    projectRoot: root,
    repos: [],
    selectedProjectRootEntryRelPaths: ["group", "gone"],
  });
  // "dist" is named like build output, "er" lies one folder deeper, and "gone" doesn't exist,
  // which must not make the search fail.
  expect(nested).toEqual(["group/api"]);
});

test("names an unfinished git operation until it ends", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("api");
  write({ "api/README.md": "2\n" });
  git("api", "commit", "--quiet", "--all", "--message=Second");
  write({ "api/README.md": "3\n" });
  git("api", "commit", "--quiet", "--all", "--message=Third");
  const repos = [{ displayName: "api", relPath: "api", repoRoot: join(root, "api"), rootCommit: "1" }];
  // The three commits change the same line, so replaying, picking or reverting one of them out of
  // order stops at a conflict and leaves the operation unfinished. Bisecting stays open without
  // any conflict.
  const beginnings = {
    rebase: ["rebase", "--onto", "HEAD~2", "HEAD~1"],
    "cherry-pick": ["cherry-pick", "HEAD~1"],
    revert: ["revert", "HEAD~1"],
    bisect: ["bisect", "start"],
  };
  for (const [operation, begin] of Object.entries(beginnings)) {
    try {
      git("api", ...begin);
    } catch {
      // Expected: git fails, as the operation stops at a conflict.
    }
    expect((await findLeftHere({ ...ALONE, repos })).unfinished).toEqual([`${operation} in api`]);
    // Ending the operation also cleans up for the next one, which git would otherwise refuse to
    // begin.
    git("api", operation, operation === "bisect" ? "reset" : "--abort");
    expect((await findLeftHere({ ...ALONE, repos })).unfinished).toEqual([]);
  }
  createRepo("api/lib");
  // An empty MERGE_HEAD in the submodule's git folder is enough to count as a merge. The submodule
  // is named by its path from the project's root.
  write({ "api/.gitmodules": '[submodule "lib"]\n\tpath = lib\n', "api/lib/.git/MERGE_HEAD": "" });
  git("api", "add", "lib");
  expect((await findLeftHere({ ...ALONE, repos })).unfinished).toEqual(["merge in api/lib"]);
});

test("names the repositories and submodules whose stashes hold untracked files", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("api", { "README.md": "1\n", ".gitmodules": '[submodule "lib"]\n\tpath = lib\n' });
  createRepo("api/lib");
  git("api", "add", "lib");
  git("api", "commit", "--quiet", "--message=Second");
  const repos = [{ displayName: "api", relPath: "api", repoRoot: join(root, "api"), rootCommit: "1" }];
  // The order matters: api's stash is checked while lib has none. In the second round api still
  // has its stash, but only lib may be named.
  for (const [folder, named] of [
    ["api", []],
    ["api/lib", ["api/lib"]],
  ] as const) {
    // The changed README.md gives both stashes something to hold. The .env lies in the submodule,
    // so stashing in api leaves it alone, and stashing in lib takes it along.
    write({ [`${folder}/README.md`]: "2\n", "api/lib/.env": "secret\n" });
    git(folder, "stash", "--quiet", "--include-untracked");
    expect((await findLeftHere({ ...ALONE, repos })).stashedFiles).toEqual(named);
  }
});

test("shortens long lists of names, except for shallow repositories", () => {
  const names = ["a", "b", "c", "d", "e", "f", "g"];
  // Seven names are two more than the five that a shortened list shows. The lists left empty bring
  // no warning.
  const warnings = buildLeftHereWarnings({ ...createLeftHere(), late: names, shallow: names });
  expect(warnings.map(({ message }) => message)).toEqual([
    "Shallow repositories: a, b, c, d, e, f, g.",
    "These changed while the bundle was made: a, b, c, d, e and 2 more. Make it again to take them along.",
  ]);
});
