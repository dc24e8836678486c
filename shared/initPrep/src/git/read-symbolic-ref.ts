import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { readGit } from "./inspection-git.ts";
import { locateGitDir, readGitPointer } from "./locate-git-dir.ts";

/**
 * The reference for which another one stands, as "HEAD" does for a branch; null where it stands for none. Git would say what
 * is in its file, but takes a start for it.
 */
export async function readSymbolicRef(repoRoot: string, name: string): Promise<string | null> {
  const { commonDir, gitDir } = locateGitDir(repoRoot);
  const folder = name === "HEAD" ? gitDir : commonDir;
  // Newer repositories have no such files.
  const isTable = await exists(join(commonDir, "reftable"));
  const text = isTable ? null : readReference(join(folder, name));
  if (text === null) return readGit(repoRoot, ["symbolic-ref", "--quiet", name]);
  return /^ref:\s*(.+)$/.exec(text)?.[1] ?? null;
}

/** Null where only git can say it. */
function readReference(path: string): string | null {
  try {
    return readGitPointer(path);
  } catch {
    return null;
  }
}
