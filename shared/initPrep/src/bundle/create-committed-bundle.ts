import { stat } from "node:fs/promises";
import { join } from "node:path";
import type { Stashes } from "../git/read-stashes.ts";
import { runFetchingGit } from "../git/run-fetching-git.ts";
import { TRAVELLING_REFERENCES } from "../git/travelling-references.ts";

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
  /** Packed even if the person amends it meanwhile, since the local changes build on it. */
  headCommit: string;
  payloadRoot: string;
  repoRoot: string;
  /** Says where the history ends, for `--shallow-file`. */
  shallowFile: string;
  stashes: Stashes;
}): Promise<number> {
  const path = join(payloadRoot, "committed.git.bundle");
  // Names each stash by its commit: "refs/stash" leads only to the newest.
  const starts = stashes.commits.length > 0 ? [...stashes.commits, "refs/stash"] : [];
  // The "--" keeps git from mistaking "HEAD" for a file of that name.
  const names = [...TRAVELLING_REFERENCES, ...starts, "HEAD", headCommit, "--"];
  const args = ["--shallow-file", shallowFile, "bundle", "create", path, ...names];
  await runFetchingGit(repoRoot, args, { timeoutMs: TIMEOUT_MS });
  return (await stat(path)).size;
}
