import { existsSync, mkdirSync, readdirSync, readFileSync, readlinkSync, rmSync, symlinkSync } from "node:fs";
import { createServer } from "node:net";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { copyGitEntry } from "./copy-git-entry.ts";
import { copyRepositoryGitMetadata } from "./copy-git-metadata.ts";
import { captureShallowBoundary } from "./shallow-history.ts";

test("a linked worktree's metadata is copied without what applies only to this computer", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("main");
  git("main", "worktree", "add", "--quiet", "../tree");
  git("main", "config", "extensions.worktreeConfig", "true");
  // Git sets this on a disk that ignores case.
  git("main", "config", "core.ignorecase", "true");
  git("main", "config", "remote.origin.url", "https://mira:token@git.example/shop.git");
  git("tree", "config", "--worktree", "core.worktree", join(root, "tree"));
  git("main", "config", "forgebay.projectId", "main-id");
  git("tree", "config", "--worktree", "forgebay.projectId", "tree-id");
  const appleDouble = String.fromCharCode(0, 5, 0x16, 7, 0, 2, 0, 0);
  write({ "main/.git/hooks/pre-push": "", "main/.git/hooks/a.sample": "", "main/.git/hooks/._pre-push": appleDouble });
  git(".", "init", "--quiet", "--bare", "--template=", "main/.git/worktrees/tree/modules/libs/sub");
  symlinkSync("../hooks/pre-push", join(root, "main/.git/hooks/link"));
  const socket = createServer().listen(join(root, "main/.git/worktrees/tree/modules/libs/sub/s"));
  const original = readFileSync(join(root, "main/.git/config"), "utf8");

  const metadataRoot = join(root, "payload");
  try {
    await copyRepositoryGitMetadata({ repoRoot: join(root, "tree"), metadataRoot });
  } finally {
    socket.close();
  }
  expect(readdirSync(metadataRoot).sort()).toEqual(["config", "config.worktree", "hooks", "logs", "modules"]);
  expect(readdirSync(join(metadataRoot, "hooks")).sort()).toEqual(["link", "pre-push"]);
  expect(readlinkSync(join(metadataRoot, "hooks/link"))).toBe("../hooks/pre-push");
  expect(readdirSync(join(metadataRoot, "modules/libs/sub")).sort()).toEqual(["HEAD", "config", "objects", "refs"]);
  const readConfig = (name: string) => git("payload", "config", "--file", name, "--list");
  expect(readConfig("config")).toContain("core.bare=false\n");
  expect(readConfig("config")).toContain("mira:token@");
  expect(readConfig("config")).not.toContain("ignorecase");
  for (const name of ["config", "config.worktree"]) expect(readConfig(name)).toContain("forgebay.projectid=tree-id\n");
  expect(readFileSync(join(root, "main/.git/config"), "utf8")).toBe(original);
});

test("every stash is listed in a log file, even if the repository has a reftable", async () => {
  // Has git make a reftable, if this version knows them.
  vi.stubEnv("GIT_DEFAULT_REF_FORMAT", "reftable");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { root, createRepo, git, write } = createTestProject();
  createRepo("repo");
  for (const content of ["1", "2"]) {
    write({ "repo/README.md": content });
    git("repo", "stash", "push", "--quiet", `--message=Try\t${content}`);
  }
  const stashes = git("repo", "stash", "list", "--format=%H").trim().split("\n");
  if (!existsSync(join(root, "repo/.git/reftable"))) {
    git("repo", "config", "extensions.refStorage", "reftable");
    write({ "repo/.git/reftable/tables.list": "" });
  }
  await copyRepositoryGitMetadata({ repoRoot: join(root, "repo"), metadataRoot: join(root, "payload"), stashes });
  const [second, first] = stashes;
  expect(readFileSync(join(root, "payload/logs/refs/stash"), "utf8").replace(/\d+ [-+]\d{4}\t/g, "")).toBe(
    `${"0".repeat(40)} ${first} Mira <mira@example.com> On main: Try 1\n` +
      `${first} ${second} Mira <mira@example.com> On main: Try 2\n`,
  );
  expect(readFileSync(join(root, "payload/config"), "utf8")).not.toContain("reftable");
});

test("hooks are copied from the git directory, not from another folder that the repository names", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("repo", { ".hooks/pre-push": "" });
  write({ "keys/id": "secret" });
  const copyHooks = async (hooksPath: string) => {
    git("repo", "config", "core.hooksPath", hooksPath);
    const metadataRoot = join(root, "payloads", encodeURIComponent(hooksPath));
    await copyRepositoryGitMetadata({ repoRoot: join(root, "repo"), metadataRoot });
    return existsSync(join(metadataRoot, "hooks")) && readdirSync(join(metadataRoot, "hooks"));
  };
  write({ "repo/.git/own/pre-push": "" });
  expect(await copyHooks(".git/own")).toEqual(["pre-push"]);
  // Hooks in the working folder travel with the repository's other files.
  expect(await copyHooks(".hooks")).toBe(false);
  expect(await copyHooks("../keys")).toBe(false);
});

test("no submodule's git directory is written through a link", async () => {
  const { root, createRepo, git, write } = createTestProject();
  createRepo("repo", { ".gitmodules": '[submodule "a/hooks"]\n\tpath = sub\n' });
  createRepo("repo/sub");
  git("repo", "add", "sub");
  write({ "home/.profile": "" });
  const copy = (payload: string) =>
    copyRepositoryGitMetadata({ repoRoot: join(root, "repo"), metadataRoot: join(root, payload) });
  await copy("good");
  expect(readdirSync(join(root, "good/modules/a/hooks"))).toContain("HEAD");
  const modules = join(root, "repo/.git/modules");
  symlinkSync(join(root, "home"), modules);
  await copy("bad");
  rmSync(modules);
  // First, a former submodule with the same name. Then one named "a", whose folder "hooks" lies where the git directory
  // of "a/hooks" belongs.
  for (const [name, settings] of [
    ["a/hooks", "config"],
    ["a", "hooks/config"],
  ] as const) {
    git(".", "init", "--quiet", "--bare", "--template=", join(modules, name));
    mkdirSync(dirname(join(modules, name, settings)), { recursive: true });
    rmSync(join(modules, name, settings), { force: true });
    symlinkSync(join(root, "home/.profile"), join(modules, name, settings));
    await copy(`bad-${name}`);
    rmSync(modules, { recursive: true });
  }
  expect(readdirSync(join(root, "home"))).toEqual([".profile"]);
  expect(readFileSync(join(root, "home/.profile"), "utf8")).toBe("");
});

test("a submodule's name can't make the copy write outside its folder", async () => {
  const { root, createRepo, git } = createTestProject();
  createRepo("repo", { ".gitmodules": '[submodule "../../x"]\n\tpath = sub\n' });
  createRepo("repo/sub");
  git("repo", "add", "sub");
  await copyRepositoryGitMetadata({ repoRoot: join(root, "repo"), metadataRoot: join(root, "payload") });
  expect(readdirSync(root).sort()).toEqual(["payload", "repo"]);
});

test("a link among the submodules' git directories brings no other repository along", async () => {
  const { root, createRepo } = createTestProject();
  createRepo("private");
  createRepo("repo");
  mkdirSync(join(root, "repo/.git/modules"));
  symlinkSync(join(root, "private/.git"), join(root, "repo/.git/modules/lib"));
  await copyRepositoryGitMetadata({ repoRoot: join(root, "repo"), metadataRoot: join(root, "payload") });
  expect(existsSync(join(root, "payload/modules"))).toBe(false);
});

test("a branch's log that git deletes meanwhile is left out without an error", async () => {
  const { root } = createTestProject();
  await copyGitEntry(join(root, "logs/refs/heads/done"), join(root, "copy"));
  expect(readdirSync(root)).toEqual([]);
});

test("a shallow history's boundary is kept", async () => {
  const { root, createRepo, git } = createTestProject();
  createRepo("full");
  git("full", "commit", "--quiet", "--allow-empty", "--message=Second");
  git(".", "clone", "--quiet", "--depth=1", `file://${root}/full`, "shallow");
  const capture = (name: string) =>
    captureShallowBoundary({ payloadRoot: join(root, "p", name), repoRoot: join(root, name) });
  expect(readFileSync(await capture("shallow"), "utf8")).toBe(git("full", "rev-parse", "HEAD"));
  expect(existsSync(await capture("full"))).toBe(false);
});
