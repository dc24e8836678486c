/*
 * Tests the counts and previews of local changes, and the reading of HEAD, against real
 * repositories in a throwaway project. Each test brings a repository into an unusual state with
 * git itself, then compares the whole result or the fields that matter.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { readDirtyWorktreeState, readGitHeadInfo, readProjectDirtyWorktreeState } from "./dirty-worktree.ts";

test("local changes are counted without the client's own files, dependencies and worktrees", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("repo", { "a.txt": "1", "b.txt": "1", "RC old": "renamed", "build/old.go": "", ".forgebay/x": "1" });
  write({ "repo/a.txt": "2", "repo/b.txt": "2", "repo/.forgebay/x": "2", "repo/.forgebay/y": "" });
  git("repo", "add", "b.txt");
  git("repo", "mv", "RC old", "c.txt");
  // Has to follow the move: git has staged the old content under the new name, so this later
  // change puts c.txt in the unstaged list as well.
  write({ "repo/c.txt": "renamed and changed" });
  write({
    "repo/new.txt": "",
    "repo/build/new.go": "",
    "repo/pkg/node_modules/x.js": "",
    "repo/.claude/worktrees/one/a.txt": "",
    "repo/sub/.claude/worktrees/one/a.txt": "",
  });
  // Neither a linked worktree nor a nested repository may show up among the untracked paths.
  git("repo", "worktree", "add", "--quiet", "linked");
  createRepo("repo/nested");
  // A move counts as two staged paths, the old name and the new one; with b.txt that makes three.
  // build/new.go counts since build has a tracked file, while pkg/node_modules has none. The
  // agents' worktrees are skipped at the root but not below "sub".
  expect(await readDirtyWorktreeState(join(root, "repo"), false)).toEqual({
    copyLocalChanges: false,
    stagedPathCount: 3,
    unstagedPathCount: 2,
    untrackedPathCount: 3,
    stagedPathPreview: ["RC old", "b.txt", "c.txt"],
    unstagedPathPreview: ["a.txt", "c.txt"],
    untrackedPathPreview: ["build/new.go", "new.txt", "sub/.claude/worktrees/one/a.txt"],
    pathPreviewLimit: 100,
    pathPreviewTruncated: false,
  });
});

// Git could recognise this move only by comparing contents, as the file also grew from nine lines
// to ten. The clone fetched just the contents for its checkout, so those of old.txt are missing,
// and the listing has to name both paths without them.
test("doesn't need the missing file contents of a partial clone to list its changes", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("origin", { "old.txt": "Ahoy\n".repeat(9) });
  git("origin", "config", "uploadpack.allowFilter", "true");
  write({ "origin/old.txt": "Ahoy\n".repeat(10) });
  git("origin", "mv", "old.txt", "new.txt");
  git("origin", "commit", "--quiet", "--all", "--message=Move");
  git(".", "clone", "--quiet", "--filter=blob:none", `file://${root}/origin`, "clone");
  git("clone", "reset", "--quiet", "--soft", "HEAD~1");
  expect(await readDirtyWorktreeState(join(root, "clone"), null)).toMatchObject({
    stagedPathPreview: ["new.txt", "old.txt"],
  });
});

// Neither repository reaches the limit of 100 alone, so the cut happens when their lists are
// joined: all 80 paths of api, then 20 of the 50 in web.
test("the summary of several repositories shows the first hundred paths", async () => {
  const { root, createRepo, write } = createTestProject();
  const repos = Object.entries({ api: 80, web: 50 }).map(([relPath, count]) => {
    createRepo(relPath);
    write(Object.fromEntries(Array.from({ length: count }, (_, index) => [`${relPath}/new${index}`, ""])));
    return { relPath, repoRoot: join(root, relPath) };
  });
  const state = await readProjectDirtyWorktreeState({ repos }, true);
  expect(state).toMatchObject({ untrackedPathCount: 130, pathPreviewTruncated: true });
  expect(state.untrackedPathPreview.filter((path) => path.startsWith("api/"))).toHaveLength(80);
  expect(state.untrackedPathPreview.slice(80)).toHaveLength(20);
});

test("reads a HEAD without a commit, and one without a branch", async () => {
  const { root, createRepo, git, write } = createTestProject();
  // Writing a file first creates the folder in which `git init` then runs.
  write({ "new/x": "" });
  git("new", "init", "--quiet", "--initial-branch=main", "--template=");
  createRepo("repo");
  git("repo", "checkout", "--quiet", "--detach");
  expect(await readGitHeadInfo(join(root, "new"))).toEqual({ branch: "main", commit: null });
  expect(await readGitHeadInfo(join(root, "repo"))).toEqual({
    branch: null,
    commit: expect.stringMatching(/^\w{40}$/),
  });
});
