import { runGit } from "../git/run-command.ts";

/** Git can need minutes for large files. */
export const INDEX_TIMEOUT_MS = 60 * 60_000;

/** What `git update-index` is to do with these entries. */
export interface IndexUpdate {
  options: readonly string[];
  entries: readonly string[];
}

/** A repository with a copy of its index, which git may change. */
export interface IndexPlace {
  /** Has git use the copy. */
  env: NodeJS.ProcessEnv;
  repoRoot: string;
  /** Arguments that go before each git command. */
  safeArgs: readonly string[];
}

export async function updateIndex(
  updates: readonly IndexUpdate[],
  { env, repoRoot, safeArgs }: IndexPlace,
): Promise<void> {
  for (const { entries, options } of updates) {
    if (entries.length === 0) continue;
    // With a split index, git would write a part of the copy to the repository.
    await runGit(repoRoot, [...safeArgs, "-c", "core.splitIndex=false", "update-index", "-z", ...options], {
      env,
      input: `${entries.join("\0")}\0`,
      timeoutMs: INDEX_TIMEOUT_MS,
    });
  }
}
