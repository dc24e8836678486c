import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { readProjectDirtyWorktreeState } from "../local-work/dirty-worktree.ts";
import { enumerateUntrackedFileTree } from "../local-work/untracked-file-tree.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { claimDesktopProjectLayout, type ProjectLayoutSelection } from "./project-layout.ts";
import { cleanupProjectLayoutClaims } from "./project-layout-claims.ts";
import { normalizeRepo } from "./repo-identity.ts";

afterEach(() => vi.unstubAllEnvs());

function createProject() {
  const project = createTestProject();
  const repo = { repoRoot: project.root, projectId: "shop" };
  return {
    ...project,
    claim: (selection?: ProjectLayoutSelection) => claimDesktopProjectLayout(repo, selection),
    cleanUp: (claims: unknown) => cleanupProjectLayoutClaims({ claims, repo }),
    readConfig: (folder: string) => readFileSync(join(project.root, folder, ".git/config"), "utf8"),
  };
}

test("a repository stays in its project when git fails in it for a moment", async () => {
  const { root, createRepo, write } = createProject();
  for (const name of ["projects/api", "projects/web"]) createRepo(name);
  const repo = { repoRoot: join(root, "projects"), projectId: "shop" };
  const listRepos = async () => (await claimDesktopProjectLayout(repo)).repos.map(({ relPath }) => relPath);
  await listRepos();
  write({
    "bin/git": `#!/bin/sh
case "$PWD" in */web) mkdir "${root}/failed" 2>&- && echo "fatal: too many files are open" >&2 && exit 128 ;; esac
PATH="${process.env.PATH}" exec git "$@"`,
  });
  chmodSync(join(root, "bin/git"), 0o755);
  vi.stubEnv("PATH", `${join(root, "bin")}:${process.env.PATH}`);
  await expect(listRepos()).rejects.toThrow("too many files are open");
  expect(await listRepos()).toEqual(["api", "web"]);
});

test("a project whose folder has become a repository itself is refused, and keeps its repositories", async () => {
  const { root, claim, createRepo, git } = createProject();
  createRepo("api");
  await claim();
  git(".", "init", "--quiet");
  await expect(claim()).rejects.toThrow("Choose the folder again");
  rmSync(join(root, ".git"), { recursive: true });
  expect((await claim()).repos).toMatchObject([{ relPath: "api" }]);
});

test("a folder with several repositories is claimed once, and its claims can be taken back", async () => {
  const { root, claim, cleanUp, createRepo, git, readConfig, write } = createProject();
  for (const name of ["api", "web"]) createRepo(name);
  write({ "notes.md": "", "docs/a.md": "" });
  const before = readConfig("api");

  const first = await claim();
  expect(first).toMatchObject({
    projectRoot: root,
    projectRootIsGitRepo: false,
    availableRepoRelPaths: ["api", "web"],
    selectedProjectRootEntryRelPaths: ["docs", "notes.md"],
    repos: [
      { relPath: "api", repoRoot: join(root, "api") },
      { relPath: "web", repoRoot: join(root, "web") },
    ],
    markerClaims: {
      version: 1,
      rootGitProjectId: null,
      rootMarker: { projectId: "shop", projectRoot: root },
      projectRepoInventory: { projectRoot: root },
      repoIdConfigs: [{ relPath: "api" }, { relPath: "web" }],
    },
  });
  // Later claims keep the choice. They wrote nothing new, so there is nothing of theirs to clean up.
  await claim({ selectedRepoRelPaths: ["api"], selectedProjectRootEntryRelPaths: [] });
  const last = await claim();
  expect(last).toMatchObject({ selectedProjectRootEntryRelPaths: [], repos: [{ relPath: "api" }] });
  expect(last.markerClaims).toMatchObject({ rootMarker: null, projectRepoInventory: null, repoIdConfigs: [] });
  await cleanUp(last.markerClaims);
  expect(existsSync(join(root, ".forgebay/project.json"))).toBe(true);

  git("web", "config", "forgebay.repoId", "mine");
  // A temporary file that a killed client has left.
  write({ ".forgebay/.tmp-project-repos.json-12-34-ab": "" });
  await cleanUp(first.markerClaims);
  expect(readdirSync(root)).toEqual(["api", "docs", "notes.md", "web"]);
  expect(readConfig("api").replace("[forgebay]\n", "")).toBe(before);
  expect(git("web", "config", "forgebay.repoId")).toBe("mine\n");
});

test("chosen repositories and files stay chosen when they are renamed, or missing for a while", async () => {
  const { root, claim, createRepo, write } = createProject();
  for (const name of ["api", "lib", "web"]) createRepo(name);
  write({ "notes.md": "", "todo.md": "" });
  await claim({ selectedRepoRelPaths: ["api", "web"], selectedProjectRootEntryRelPaths: ["notes.md"] });
  const look = async () => {
    const { missing, repos, selectedProjectRootEntryRelPaths: entries } = await claim();
    return { chosen: [...repos.map(({ relPath }) => relPath), ...entries], missing: Object.values(missing).flat() };
  };
  const move = (from: string, to: string) => renameSync(join(root, from), join(root, to));
  const copy = (from: string, to: string) => cpSync(join(root, from), join(root, to), { recursive: true });

  copy("api", "api-copy");
  move("web", "site");
  expect(await look()).toEqual({ chosen: ["api", "site", "notes.md"], missing: [] });
  const away = mkdtempSync(join(tmpdir(), "away-"));
  onTestFinished(() => rmSync(away, { recursive: true }));
  for (const name of ["site", "notes.md"]) renameSync(join(root, name), join(away, name));
  expect(await look()).toEqual({ chosen: ["api"], missing: ["site", "notes.md"] });
  for (const name of ["site", "notes.md"]) renameSync(join(away, name), join(root, name));
  expect(await look()).toEqual({ chosen: ["api", "site", "notes.md"], missing: [] });

  // Two copies of "api" are left. Either could be the renamed original, so neither counts as chosen.
  copy("api", "api-2");
  rmSync(join(root, "api"), { recursive: true });
  expect(await look()).toEqual({ chosen: ["site", "notes.md"], missing: ["api"] });
  // While all chosen repositories are missing, the others count as chosen.
  await claim({ selectedRepoRelPaths: ["site"] });
  renameSync(join(root, "site"), join(away, "site"));
  expect(await look()).toEqual({ chosen: ["api-2", "api-copy", "lib", "notes.md"], missing: ["site"] });
  renameSync(join(away, "site"), join(root, "site"));
  expect((await look()).chosen).toEqual(["site", "notes.md"]);
});

test("a new choice counts, even while another chosen entry is missing", async () => {
  const { root, claim, createRepo, write } = createProject();
  for (const name of ["api", "lib", "web"]) createRepo(name);
  write({ "notes.md": "", "todo.md": "" });
  const list = async () => {
    const { repos, selectedProjectRootEntryRelPaths } = await claim();
    return [...repos.map(({ relPath }) => relPath), ...selectedProjectRootEntryRelPaths];
  };
  await claim();
  rmSync(join(root, "notes.md"));
  await claim({ selectedRepoRelPaths: ["api", "web"] });
  expect(await list()).toEqual(["api", "web", "todo.md"]);
  write({ "notes.md": "" });
  expect(await list()).toEqual(["api", "web", "notes.md", "todo.md"]);

  renameSync(join(root, "web"), join(root, "lib/web"));
  await claim({ selectedProjectRootEntryRelPaths: ["todo.md"] });
  expect(await list()).toEqual(["api", "todo.md"]);
  renameSync(join(root, "lib/web"), join(root, "web"));
  expect(await list()).toEqual(["api", "web", "todo.md"]);
});

test("a project whose root is a repository has its id in that repository's settings", async () => {
  const { root, claim, cleanUp, createRepo, git } = createProject();
  createRepo(".");
  const { markerClaims, repos } = await claim();
  expect(repos).toMatchObject([{ relPath: ".", repoId: "shop", repoRoot: root }]);
  expect(markerClaims).toMatchObject({ rootGitProjectId: { projectId: "shop", repoRoot: root }, repoIdConfigs: [] });
  expect((await claim()).markerClaims.rootGitProjectId).toBeNull();
  expect(readdirSync(root)).toEqual([".git", "README.md"]);

  await cleanUp(markerClaims);
  expect(() => git(".", "config", "forgebay.projectId")).toThrow();
  git(".", "config", "forgebay.projectId", "other");
  await expect(claim()).rejects.toThrow("Expected shop, found other.");
});

test("a folder that belongs to another project is left alone", async () => {
  const { root, claim, cleanUp, createRepo, write } = createProject();
  await expect(claim()).rejects.toThrow("Desktop local prep project has no supported repos.");
  expect(readdirSync(root)).toEqual([]);

  createRepo("api");
  const { markerClaims } = await claim();
  write({ ".forgebay/project.json": JSON.stringify({ version: 1, projectId: "other", createdAt: "now" }) });
  await expect(claim()).rejects.toThrow("Project id changed before setup started. Expected shop, found other.");
  mkdirSync(join(root, "copy"));
  cpSync(join(root, ".forgebay"), join(root, "copy"), { recursive: true });
  for (const claims of [markerClaims, null, [], { ...markerClaims, version: 2 }, { ...markerClaims, projectId: "x" }]) {
    await cleanUp(claims);
  }
  expect(readdirSync(join(root, ".forgebay"))).toEqual(readdirSync(join(root, "copy")));

  // Cleaning up after the folder has been deleted doesn't fail.
  rmSync(root, { recursive: true });
  await cleanUp(markerClaims);
});

test("completes the project's identity in a request, and refuses an invalid one", () => {
  const repo = {
    repoRoot: " /work/shop ",
    projectId: "p1",
    alias: "shop",
    origin: "https://me:key@Code.example/a/b.git",
  };
  expect(normalizeRepo({ ...repo, originDefaultBranch: "main;ls" })).toEqual({
    ...repo,
    repoRoot: "/work/shop",
    origin: "https://Code.example/a/b.git",
    folderName: "shop",
    originDefaultBranch: null,
    normalizedOrigin: "code.example/a/b",
    fingerprint: "p1",
  });
  for (const wrong of [null, [repo], "x"]) expect(() => normalizeRepo(wrong)).toThrow("requires a repo");
  for (const wrong of [{ projectId: "../.." }, { projectId: ".." }, { alias: " " }, { repoRoot: 7 }]) {
    expect(() => normalizeRepo({ ...repo, ...wrong })).toThrow("repo is incomplete");
  }
});

test("by default, only files that git tracks travel from a repository in the home folder", async () => {
  const { root, createRepo, write } = createProject();
  createRepo(".", { ".config/editor": "" });
  write({ ".config/editor": "changed", ".config/other/session": "", ".netrc": "", "notes/x": "" });
  const layout = await claimDesktopProjectLayout({ repoRoot: root, projectId: "home" }, { places: { homeDir: root } });
  const { defaultExclusions, roots } = await enumerateUntrackedFileTree({ projectLayout: layout });
  expect(defaultExclusions.excludedPaths).toEqual([
    ".claude/worktrees/",
    ".codex/worktrees/",
    ".config/other/",
    ".netrc",
    "notes/",
  ]);
  expect(roots.find(({ path }) => path === ".netrc")?.heavyReason).toContain("passwords");
  expect(await readProjectDirtyWorktreeState(layout, true)).toMatchObject({
    unstagedPathPreview: [".config/editor"],
    untrackedPathCount: 0,
  });
});

test("hidden repositories in a home folder are selected only by the person", async () => {
  const { root, createRepo } = createProject();
  for (const name of ["api", ".password-store"]) createRepo(name);
  const repo = { repoRoot: root, projectId: "home" };
  const options = { places: { homeDir: root } };
  const list = async (selection?: ProjectLayoutSelection) =>
    (await claimDesktopProjectLayout(repo, { ...options, ...selection })).repos.map(({ relPath }) => relPath);
  expect(await list()).toEqual(["api"]);
  expect(await list({ selectedRepoRelPaths: [".password-store", "api"] })).toEqual([".password-store", "api"]);
});
