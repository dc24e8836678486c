import { stat } from "node:fs/promises";
import { join } from "node:path";
import { ALL_REFERENCES } from "../git/all-references.ts";
import type { Stashes } from "../git/read-stashes.ts";
import { runFetchingGit } from "../git/run-fetching-git.ts";

/** Large histories take many minutes, and a partial clone first fetches what it lacks. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** Packs the history of all branches and tags into one file, with the stashes that travel, and gives its size. */
export async function createCommittedBundle({
  headCommit,
  payloadRoot,
  repoRoot,
  shallowFile,
  stashes,
}: {
  /** Comes along even if the person amends it meanwhile: the local changes build on it. */
  headCommit: string;
  payloadRoot: string;
  repoRoot: string;
  /** Says where the history ends, for `--shallow-file`. */
  shallowFile: string;
  stashes: Stashes;
}): Promise<number> {
  const path = join(payloadRoot, "committed.git.bundle");
  // Of the stashes, "--all" knows only the newest.
  const starts = stashes.commits.length > 0 ? stashes.commits : ["--exclude=refs/stash"];
  const args = ["--shallow-file", shallowFile, "bundle", "create", path, ...starts, ...ALL_REFERENCES, headCommit];
  await runFetchingGit(repoRoot, args, { timeoutMs: TIMEOUT_MS });
  return (await stat(path)).size;
}
