import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { summarizeGitNullSeparatedPaths } from "../../shared/initPrep/src/git/stream-git-paths.ts";
import type { Comparison } from "./print-comparison.ts";

const RUNS = 9;
const FOLDERS = 100;
const FILES_PER_FOLDER = 1_000;
const LISTING = ["ls-files", "--others", "--exclude-standard"];

/** Counting the untracked files of a repository beside git's own listing of them, in turns. */
export async function measureUntrackedFiles(): Promise<Comparison & { addedMegabytes: number }> {
  const repoRoot = mkdtempSync(join(tmpdir(), "bench-"));
  try {
    await runGit(repoRoot, ["init", "--quiet"]);
    for (let folder = 0; folder < FOLDERS; folder += 1) {
      mkdirSync(join(repoRoot, `folder-${folder}`));
      for (let file = 0; file < FILES_PER_FOLDER; file += 1) {
        writeFileSync(join(repoRoot, `folder-${folder}`, `file-${file}.txt`), "");
      }
    }
    const result = { ours: [] as number[], theirs: [] as number[], addedMegabytes: 0 };
    for (let run = 0; run <= RUNS; run += 1) {
      const before = process.memoryUsage.rss();
      const ours = await measure(() => countFiles(repoRoot));
      const added = (process.memoryUsage.rss() - before) / 1024 ** 2;
      const theirs = await measure(() => runGit(repoRoot, LISTING));
      // The first run fills the caches.
      if (run === 0) continue;
      result.ours.push(ours);
      result.theirs.push(theirs);
      result.addedMegabytes = Math.max(result.addedMegabytes, added);
    }
    return result;
  } finally {
    rmSync(repoRoot, { recursive: true, force: true });
  }
}

async function countFiles(repoRoot: string): Promise<void> {
  const { count } = (await summarizeGitNullSeparatedPaths(repoRoot, LISTING)).snapshot();
  if (count !== FOLDERS * FILES_PER_FOLDER) throw new Error(`Counted ${count} files.`);
}

async function runGit(cwd: string, args: string[]): Promise<void> {
  const child = spawn("git", args, { cwd, stdio: ["ignore", "pipe", "inherit"] });
  child.stdout.resume();
  await once(child, "close");
}

async function measure(step: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await step();
  return performance.now() - startedAt;
}
