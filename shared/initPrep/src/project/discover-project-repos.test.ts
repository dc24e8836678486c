import { appendFileSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestProject, type TestProject } from "../testing/create-test-project.ts";
import { discoverProjectRepos } from "./discover-project-repos.ts";
import { discoverDesktopProjectRootEntries, resolveDesktopProjectRootEntrySelection } from "./project-root-entries.ts";

afterEach(() => vi.unstubAllEnvs());

test("finds a folder's repositories, its linked worktree and everything beside them", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("web");
  createRepo("api");
  git("api", "remote", "add", "origin", "https://mira:token@git.example/shop/api.git");
  for (const name of ["api", "web"]) {
    git(name, "symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/trunk");
  }
  // Makes the client ask git about references: with a reftable, they have no files that it could read.
  mkdirSync(join(root, "web/.git/reftable"));
  git("api", "config", "forgebay.repoId", "api-id");
  git("api", "worktree", "add", "--quiet", "../api-next");
  createRepo("node_modules");
  write({ "notes/today.md": "", "dist/app.js": "", "._notes": "short", Makefile: "" });
  symlinkSync("web", join(root, "link"));

  const discovery = await discoverProjectRepos(`${root}/web/..`);
  const gitDir = join(root, "api/.git");
  expect(discovery).toMatchObject({
    projectRoot: root,
    projectRootIsGitRepo: false,
    repos: [{ relPath: "api" }, { relPath: "web", origin: null, defaultBranch: "trunk", existingRepoId: null }],
    skippedRepos: [{ relPath: "api-next", reason: "linked_worktree" }],
  });
  expect(discovery.repos[0]).toEqual({
    relPath: "api",
    absolutePath: join(root, "api"),
    displayName: "api",
    origin: "https://git.example/shop/api.git",
    rootCommit: git("api", "rev-parse", "HEAD").trim(),
    defaultBranch: "trunk",
    existingProjectId: null,
    existingRepoId: "api-id",
    gitDir,
    gitCommonDir: gitDir,
    linkedWorktree: null,
    isPersonal: false,
  });

  const entries = await discoverDesktopProjectRootEntries({ discovery });
  expect(entries.map(({ relPath, kind, skippedRepoReason }) => [relPath, kind, skippedRepoReason])).toEqual([
    ["._notes", "file", null],
    ["api-next", "directory", "linked_worktree"],
    ["link", "symlink", null],
    ["Makefile", "file", null],
    ["notes", "directory", null],
  ]);

  // A worktree can also be a project of its own.
  expect(await discoverProjectRepos(join(root, "api-next"))).toMatchObject({
    projectRootIsGitRepo: true,
    repos: [{ relPath: ".", displayName: "api-next", linkedWorktree: { mainCheckoutPath: join(root, "api") } }],
  });
});

test("submodules and nested clones belong to the repository around them", async () => {
  const { root, createRepo, git } = createTestProject();
  createRepo("library");
  createRepo("app");
  createRepo("app/nested");
  git("app", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", "../library", "sub");
  const discovery = await discoverProjectRepos(join(root, "app"));
  expect(discovery).toMatchObject({
    projectRootIsGitRepo: true,
    repos: [{ relPath: ".", displayName: "app" }],
    skippedRepos: ["nested", "sub"].map((relPath) => ({ relPath, reason: "overlapping" })),
  });
  expect(await discoverDesktopProjectRootEntries({ discovery })).toEqual([]);
  expect((await discoverProjectRepos(join(root, "app/sub"))).repos).toMatchObject([{ relPath: "." }]);
});

test("a git directory elsewhere counts only if the folder is its checkout", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("other/repo");
  git("other/repo", "worktree", "add", "--quiet", "../worktree");
  const gitDir = join(root, "other/repo/.git");
  const config = readFileSync(join(gitDir, "config"), "utf8");
  write({
    "project/by-file/.git": `gitdir: ${gitDir}\n`,
    "project/by-worktree/.git": `gitdir: ${gitDir}/worktrees/worktree\n`,
    "project/by-common-dir/.git/commondir": `${gitDir}\n`,
    "project/by-common-dir/.git/gitdir": `${root}/project/by-common-dir/.git\n`,
    "project/by-common-dir/.git/HEAD": "ref: refs/heads/main\n",
    "project/by-linked-file/.git/HEAD": "ref: refs/heads/main\n",
    pointer: `${gitDir}\n`,
  });
  symlinkSync("../../../pointer", join(root, "project/by-linked-file/.git/commondir"));
  mkdirSync(join(root, "project/by-link"));
  symlinkSync(gitDir, join(root, "project/by-link/.git"));
  createRepo("project/kept-apart");
  renameSync(join(root, "project/kept-apart/.git"), join(root, "apart.git"));
  write({ "project/kept-apart/.git": "gitdir: ../../apart.git\n" });

  const { repos, skippedRepos } = await discoverProjectRepos(join(root, "project"));
  expect(repos.map(({ relPath }) => relPath)).toEqual(["kept-apart"]);
  expect(new Set(skippedRepos.map(({ reason }) => reason))).toEqual(new Set(["unreadable"]));
  expect(readFileSync(join(gitDir, "config"), "utf8")).toBe(config);
});

test.each<[name: string, says: string, spoil: (project: TestProject) => unknown]>([
  ["damaged settings", "bad config line", ({ root }) => appendFileSync(join(root, "shop/repo/.git/config"), "[core")],
  ["nothing but worktrees", "one of its worktrees", ({ git }) => git("shop/repo", "config", "core.bare", "true")],
  ["another owner", "dubious ownership", () => vi.stubEnv("GIT_TEST_ASSUME_DIFFERENT_OWNER", "1")],
  [
    "a device, which might never end",
    "can't have written",
    ({ root }) => {
      rmSync(join(root, "shop/repo/.git/HEAD"));
      symlinkSync("/dev/null", join(root, "shop/repo/.git/HEAD"));
    },
  ],
  [
    "a link to a personal file, which git would quote",
    "can't have written",
    ({ root, write }) => {
      write({ ".pgpass": "secret\n", "shop/repo/.git/objects/info/packs": "" });
      symlinkSync("../../../../../.pgpass", join(root, "shop/repo/.git/objects/info/alternates"));
    },
  ],
  [
    "a link to a personal file in a worktree's git directory",
    "can't have written",
    ({ git, root, write }) => {
      rmSync(join(root, "shop/repo"), { recursive: true });
      git("main", "worktree", "add", "--quiet", "../shop/repo");
      write({ ".pgpass": "secret\n", "main/.git/worktrees/repo/info/packs": "" });
      symlinkSync(join(root, ".pgpass"), join(root, "main/.git/worktrees/repo/info/sparse-checkout"));
    },
  ],
  [
    "the files of a moved worktree",
    "git worktree repair",
    ({ git, root }) => {
      rmSync(join(root, "shop/repo"), { recursive: true });
      git("main", "worktree", "add", "--quiet", "../old");
      renameSync(join(root, "old"), join(root, "shop/repo"));
    },
  ],
  [
    "its Git files in another folder",
    "belong to the folder around them",
    ({ git }) => git("shop/repo", "init", "--quiet", "--separate-git-dir=../../apart/.git"),
  ],
])("a repository with %s isn't treated as a plain folder", async (_state, says, spoil) => {
  const project = createTestProject();
  const { createRepo, root } = project;
  for (const name of ["main", "shop/repo", "apart"]) createRepo(name);
  rmSync(join(root, "apart/.git"), { recursive: true });
  spoil(project);
  const discovery = await discoverProjectRepos(join(root, "shop"));
  expect(discovery).toMatchObject({ repos: [], skippedRepos: [{ reason: "unreadable" }] });
  const availableEntries = await discoverDesktopProjectRootEntries({ discovery });
  expect(availableEntries).toMatchObject([{ relPath: "repo", caution: expect.stringContaining(says) }]);
  expect(resolveDesktopProjectRootEntrySelection({ availableEntries })).toEqual([]);
  await expect(discoverProjectRepos(join(root, "shop/repo"))).rejects.toThrow(says);
});

test("finds repositories with line breaks, blanks and backslashes in their names", async () => {
  const { root, createRepo, git } = createTestProject();
  const names = [" a ", "b\n.git\n.git", 'c\\d"', "e\n"];
  for (const name of names) createRepo(name);
  for (const name of names) git(name, "config", "forgebay.repoId", "id");
  const { repos } = await discoverProjectRepos(root);
  expect(repos.map(({ existingRepoId, relPath }) => [existingRepoId, relPath])).toEqual(
    names.map((name) => ["id", name]),
  );
  rmSync(root, { recursive: true });
  await expect(discoverProjectRepos(root)).rejects.toThrow("ENOENT");
});
