import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/** All but the files for which none of the attributes says anything by which git converts them. */
const CONVERTED_FILES = ":(exclude,attr:!text !crlf !eol !filter !ident !working-tree-encoding)";

/**
 * Whether git may hold a tracked file in another form than it lies here. Attributes say so, which can also be the person's own.
 * Several steps are only for such files.
 */
export async function mayConvertFiles(repoRoot: string): Promise<boolean> {
  // Most have their attributes there. For those, the question isn't worth a start of git.
  if (findEntry(join(repoRoot, ".gitattributes"))) return true;
  let isFound = false;
  const onPath = () => {
    isFound = true;
  };
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--", CONVERTED_FILES], { onPath });
  return isFound;
}
