import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";

/** The pathspec for files with any of the attributes by which git converts files. */
const CONVERTED_FILES = ":(exclude,attr:!text !crlf !eol !filter !ident !working-tree-encoding)";

/**
 * Whether git may store a tracked file in another form than it has in the working folder. The attributes of the
 * repository or the person's own ones decide that. Several steps are needed only for such files.
 */
export async function mayConvertFiles(repoRoot: string): Promise<boolean> {
  // Avoids starting git: most repositories with attributes have them there.
  if (findEntry(join(repoRoot, ".gitattributes"))) return true;
  let isFound = false;
  const onPath = () => {
    isFound = true;
  };
  await streamGitNullSeparatedPaths(repoRoot, ["ls-files", "--cached", "--", CONVERTED_FILES], { onPath });
  return isFound;
}
