import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { gitEnvironment } from "../git/start-command.ts";

export interface TestProject {
  /** The folder's real path. It goes when the test ends. */
  root: string;
  /** Paths from the root to contents; folders are made on the way. */
  write(files: Readonly<Record<string, string>>): void;
  /** Runs git in a folder of the project, as somebody whose own settings are empty, and gives what it prints. */
  git(folder: string, ...args: string[]): string;
  /** Makes a repository with one commit that holds these files and whatever else lies in the folder. */
  createRepo(folder: string, files?: Readonly<Record<string, string>>): void;
}

/** A folder for one test, with real repositories. */
export function createTestProject(): TestProject {
  const root = realpathSync(mkdtempSync(join(tmpdir(), "project-")));
  onTestFinished(() => rmSync(root, { recursive: true, force: true, maxRetries: 5 }));
  return { root, write, git, createRepo };

  function write(files: Readonly<Record<string, string>>) {
    for (const [path, content] of Object.entries(files)) {
      mkdirSync(dirname(join(root, path)), { recursive: true });
      writeFileSync(join(root, path), content);
    }
  }

  function git(folder: string, ...args: string[]): string {
    return execFileSync("git", args, {
      cwd: join(root, folder),
      encoding: "utf8",
      env: buildEnvironment(),
      stdio: ["ignore", "pipe", "pipe"],
    });
  }

  function createRepo(folder: string, files: Readonly<Record<string, string>> = { "README.md": "Hello\n" }) {
    mkdirSync(join(root, folder), { recursive: true });
    write(Object.fromEntries(Object.entries(files).map(([path, content]) => [join(folder, path), content])));
    git(folder, "init", "--quiet", "--initial-branch=main", "--template=");
    git(folder, "add", "--all");
    git(folder, "commit", "--quiet", "--allow-empty", "--message=Start");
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
