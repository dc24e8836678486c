import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { readGit } from "./inspection-git.ts";
import { locateGitDir, readGitPointer } from "./locate-git-dir.ts";

/**
 * The reference for which another one stands, as "HEAD" does for a branch; null where it stands for none. Git would say what
 * is in its file, but takes a start for it.
 */
export async function readSymbolicRef(repoRoot: string, name: string): Promise<string | null> {
  const text = readReference(repoRoot, name);
  if (text === null) return readGit(repoRoot, ["symbolic-ref", "--quiet", name]);
  return /^ref:\s*(.+)$/.exec(text)?.[1] ?? null;
}

/** The commit of HEAD, which stands for this branch, or for none. */
export async function readHeadCommit(repoRoot: string, branch: string | null): Promise<string | null> {
  const text = branch && readReference(repoRoot, branch);
  // Git packs the names of branches that rest.
  return text && /^[\da-f]{40,}$/.test(text) ? text : readGit(repoRoot, ["rev-parse", "--quiet", "--verify", "HEAD"]);
}

/** What is in a reference's file; null where only git can say it. */
function readReference(repoRoot: string, name: string): string | null {
  const { commonDir, gitDir } = locateGitDir(repoRoot);
  // Newer repositories have no such files.
  if (findEntry(join(commonDir, "reftable"))) return null;
  try {
    return readGitPointer(join(name === "HEAD" ? gitDir : commonDir, name));
  } catch {
    return null;
  }
}
