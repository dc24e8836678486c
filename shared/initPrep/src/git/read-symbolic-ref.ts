import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { readGit } from "./inspection-git.ts";
import { locateGitDir, readGitPointer } from "./locate-git-dir.ts";

/**
 * The reference that a symbolic one points to, as "HEAD" points to a branch; null if it isn't symbolic. Reads the
 * reference's file where there is one, which avoids starting git.
 */
export async function readSymbolicRef(repoRoot: string, name: string): Promise<string | null> {
  const text = readReference(repoRoot, name);
  if (text === null) return readGit(repoRoot, ["symbolic-ref", "--quiet", name]);
  return /^ref:\s*(.+)$/.exec(text)?.[1] ?? null;
}

/** The commit of HEAD. `branch` is the reference to which HEAD leads, or null. */
export async function readHeadCommit(repoRoot: string, branch: string | null): Promise<string | null> {
  const text = branch && readReference(repoRoot, branch);
  // Asks git if there is no file: git packs branches that haven't changed for a while.
  return text && /^[\da-f]{40,}$/.test(text) ? text : readGit(repoRoot, ["rev-parse", "--quiet", "--verify", "HEAD"]);
}

/** The content of a reference's file; null where only git can find the reference. */
function readReference(repoRoot: string, name: string): string | null {
  const { commonDir, gitDir } = locateGitDir(repoRoot);
  // With a reftable, there are no such files.
  if (findEntry(join(commonDir, "reftable"))) return null;
  try {
    return readGitPointer(join(name === "HEAD" ? gitDir : commonDir, name));
  } catch {
    return null;
  }
}
