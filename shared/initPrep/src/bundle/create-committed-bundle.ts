import { stat } from "node:fs/promises";
import { join } from "node:path";
import { readGit } from "../git/inspection-git.ts";
import { runFetchingGit } from "../git/run-fetching-git.ts";
import { captureShallowBoundary } from "../git/shallow-history.ts";

/** Large histories take many minutes, and a partial clone first fetches what it lacks. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** Packs the history of all branches, tags and stashes into one file, and gives its size. */
export async function createCommittedBundle({
  payloadRoot,
  repoRoot,
}: {
  payloadRoot: string;
  repoRoot: string;
}): Promise<number> {
  const path = join(payloadRoot, "committed.git.bundle");
  const boundary = await captureShallowBoundary({ payloadRoot, repoRoot });
  // Of the stashes, "--all" knows only the newest.
  const stashes = (await readGit(repoRoot, ["rev-list", "--walk-reflogs", "refs/stash"]))?.split("\n") ?? [];
  const args = ["--shallow-file", boundary, "bundle", "create", path, "--all", ...stashes];
  await runFetchingGit(repoRoot, args, { timeoutMs: TIMEOUT_MS });
  return (await stat(path)).size;
}
