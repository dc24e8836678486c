/*
 * Builds a repository full of files that are never added, then compares the client's count of them
 * with git listing them. Both sides use the same `LISTING` arguments, so they ask git for the same
 * work and differ in what happens to its output.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { summarizeGitNullSeparatedPaths } from "../../shared/initPrep/src/git/stream-git-paths.ts";
import { compareInTurns, type TurnsComparison } from "./compare-in-turns.ts";

const RUNS = 9;
/**
 * 100 folders of 1,000 files make 100,000 paths to list.
 */
const FOLDERS = 100;
const FILES_PER_FOLDER = 1_000;
const LISTING = ["ls-files", "--others", "--exclude-standard"];

/** Counting the untracked files of a repository beside git's own listing of them, in turns. */
export async function measureUntrackedFiles(): Promise<TurnsComparison> {
  const repoRoot = mkdtempSync(join(tmpdir(), "bench-"));
  try {
    await runGit(repoRoot, ["init", "--quiet"]);
    for (let folder = 0; folder < FOLDERS; folder += 1) {
      mkdirSync(join(repoRoot, `folder-${folder}`));
      for (let file = 0; file < FILES_PER_FOLDER; file += 1) {
        writeFileSync(join(repoRoot, `folder-${folder}`, `file-${file}.txt`), "");
      }
    }
    return await compareInTurns(
      RUNS,
      () => countFiles(repoRoot),
      () => runGit(repoRoot, LISTING),
    );
  } finally {
    rmSync(repoRoot, { recursive: true, force: true });
  }
}

async function countFiles(repoRoot: string): Promise<void> {
  const { count } = (await summarizeGitNullSeparatedPaths(repoRoot, LISTING)).snapshot();
  // Fails a run that lost or doubled paths, for instance where a path is cut between two chunks of
  // output.
  if (count !== FOLDERS * FILES_PER_FOLDER) throw new Error(`Counted ${count} files.`);
}

async function runGit(cwd: string, args: string[]): Promise<void> {
  const child = spawn("git", args, { cwd, stdio: ["ignore", "pipe", "inherit"] });
  // Drains the output unread. Otherwise git would block once the pipe is full, and `close` would
  // never come.
  child.stdout.resume();
  await once(child, "close");
}
