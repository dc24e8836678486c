import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { gitEnvironment } from "../git/start-command.ts";

export interface TestProject {
  /** The folder's real path. The folder is deleted when the test ends. */
  root: string;
  /** Writes files, given as contents by path from the root. Makes missing folders. */
  write(files: Readonly<Record<string, string>>): void;
  /** Runs git in a folder of the project, without settings of the user or the system, and returns its output. */
  git(folder: string, ...args: string[]): string;
  /** Makes a repository with one commit that holds these files and whatever else lies in the folder. */
  createRepo(folder: string, files?: Readonly<Record<string, string>>): void;
  /** Makes a tree of 64,000 files with long paths in git's database. Returns the tree's mode, type and id. */
  createLargeFolder(repo: string): string;
  /** Makes a tree of entries that are written as `git ls-tree` prints them. Returns its id. */
  createTree(repo: string, entries: readonly string[]): string;
}

/** A folder for one test, with real repositories. */
export function createTestProject(): TestProject {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "project-")));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  return { root, write, git, createRepo, createLargeFolder, createTree };

  function write(files: Readonly<Record<string, string>>) {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true });
      writeFileSync(join(root, path), content);
    }
  }

  function git(folder: string, ...args: string[]): string {
    return runGit(folder, args);
  }

  function runGit(folder: string, args: readonly string[], input = ""): string {
    const options = { encoding: "utf8", env: buildEnvironment(), stdio: "pipe" } as const;
    return execFileSync("git", args, { cwd: join(root, folder), input, ...options });
  }

  function createRepo(folder: string, files: Readonly<Record<string, string>> = { "README.md": "Hello\n" }) {
    mkdirSync(join(root, folder), { recursive: true });
    write(Object.fromEntries(Object.entries(files).map(([path, content]) => [join(folder, path), content])));
    git(folder, "init", "--quiet", "--initial-branch=main", "--template=");
    git(folder, "add", "--all");
    git(folder, "commit", "--quiet", "--allow-empty", "--message=Start");
  }

  function createLargeFolder(repo: string): string {
    let entry = `100644 blob ${git(repo, "rev-parse", "HEAD:README.md").trim()}`;
    for (const _level of Array(3)) {
      const entries = Array.from({ length: 40 }, (_, index) => `${entry}\t${"x".repeat(100)}${index}`);
      entry = `040000 tree ${createTree(repo, entries)}`;
    }
    return entry;
  }

  function createTree(repo: string, entries: readonly string[]): string {
    return runGit(repo, ["mktree"], entries.map((entry) => `${entry}\n`).join("")).trim();
  }
}

function buildEnvironment(): NodeJS.ProcessEnv {
  return {
    ...gitEnvironment(),
    GIT_CONFIG_GLOBAL: "/dev/null",
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_AUTHOR_NAME: "Mira",
    GIT_AUTHOR_EMAIL: "mira@example.com",
    GIT_COMMITTER_NAME: "Mira",
    GIT_COMMITTER_EMAIL: "mira@example.com",
  };
}
