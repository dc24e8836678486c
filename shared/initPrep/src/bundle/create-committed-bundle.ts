import { stat } from "node:fs/promises";
import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { readGit } from "../git/inspection-git.ts";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { runFetchingGit } from "../git/run-fetching-git.ts";

/** Large histories take many minutes, and a partial clone first fetches what it lacks. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** Packs the history of all branches, tags and stashes into one file, and gives its size. */
export async function createCommittedBundle({
  headCommit,
  payloadRoot,
  repoRoot,
  shallowFile,
}: {
  /** Comes along even if the person amends it meanwhile: the local changes build on it. */
  headCommit: string;
  payloadRoot: string;
  repoRoot: string;
  /** Says where the history ends, for `--shallow-file`. */
  shallowFile: string;
}): Promise<number> {
  const path = join(payloadRoot, "committed.git.bundle");
  // Of the stashes, "--all" knows only the newest.
  const list = ["stash", "list", "--no-show-signature", "--format=%H"];
  const stashes = (await mayHaveStashes(repoRoot)) ? (await readGit(repoRoot, list))?.split("\n") : null;
  const args = ["--shallow-file", shallowFile, "bundle", "create", path, "--all", headCommit, ...(stashes ?? [])];
  await runFetchingGit(repoRoot, args, { timeoutMs: TIMEOUT_MS });
  return (await stat(path)).size;
}

/** Git has a log of them, or a table of references with all logs. */
async function mayHaveStashes(repoRoot: string): Promise<boolean> {
  const { commonDir } = locateGitDir(repoRoot);
  return (await exists(join(commonDir, "logs/refs/stash"))) || exists(join(commonDir, "reftable"));
}
