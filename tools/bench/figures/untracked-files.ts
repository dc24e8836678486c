/*
 * Compares the counting of untracked files with a plain git listing of the same files. A temporary
 * repository is filled once with 100 folders of 1,000 empty files, none of them ever added to git.
 * Both sides then use the arguments in LISTING, and the plain one throws the output away.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { mkdtempDisposable } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { summarizeGitNullSeparatedPaths } from "../../../shared/initPrep/src/git/stream-git-paths.ts";
import { compareWork } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const RUNS = 9;
const FOLDERS = 100;
const FILES_PER_FOLDER = 1_000;
const LISTING = ["ls-files", "--others", "--exclude-standard"];

/**
 * The name spells out the product of FOLDERS and FILES_PER_FOLDER, so it has to change with them.
 */
export const untrackedFiles: Figure = {
  name: "Counting 100,000 untracked files",
  peer: "git ls-files",
  aim: { ratio: 1.3 },
  async measure() {
    await using repo = await mkdtempDisposable(join(tmpdir(), "bench-"));
    await runGit(repo.path, ["init", "--quiet"]);
    for (let folder = 0; folder < FOLDERS; folder += 1) {
      mkdirSync(join(repo.path, `folder-${folder}`));
      for (let file = 0; file < FILES_PER_FOLDER; file += 1) {
        writeFileSync(join(repo.path, `folder-${folder}`, `file-${file}.txt`), "");
      }
    }
    return await compareWork(
      RUNS,
      () => countFiles(repo.path),
      () => runGit(repo.path, LISTING),
    );
  },
};

async function countFiles(repoRoot: string): Promise<void> {
  const { count } = (await summarizeGitNullSeparatedPaths(repoRoot, LISTING)).snapshot();
  // Expects 100 × 1,000 = 100,000, so that an incomplete count can't pass as a quick run.
  if (count !== FOLDERS * FILES_PER_FOLDER) throw new Error(`Counted ${count} files.`);
}

async function runGit(cwd: string, args: string[]): Promise<void> {
  const child = spawn("git", args, { cwd, stdio: ["ignore", "pipe", "inherit"] });
  // Unread output would fill the pipe and block git, and "close" would never come.
  child.stdout.resume();
  await once(child, "close");
}
