import { lstatSync } from "node:fs";
import { basename, join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { isHidden, isSubmodule } from "../git/read-index-facts.ts";
import { streamNullSeparatedCommand } from "../git/stream-null-separated-command.ts";
import { isPayload } from "./payload-entries.ts";
import type { IndexPlace, IndexUpdate } from "./update-index.ts";

/** By SHA-1 and by SHA-256. Also stands for a file that "git add -N" has only announced. */
const EMPTY_FILES = new Set([
  "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391",
  "473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813",
]);

export interface IndexFindings {
  /** The files by which git decides what it makes of others. */
  attributeFiles: string[];
  /** Have the index show all changes plainly. */
  updates: IndexUpdate[];
}

/**
 * Finds by one listing what has to be known of an index before patches are made. Git passes over files that people have told it
 * to, also where they want them to travel. Of others, such as those in a merge, it makes patches that can't be applied.
 */
export async function inspectIndex({
  env,
  isWanted,
  onPath,
  repoRoot,
  safeArgs,
}: IndexPlace & {
  /** Whether the patches are to hold all changes of a file, though git is told to pass over them. */
  isWanted(path: string): boolean;
  /** Gets each file that it tracks, in a merge more than once. */
  onPath(path: string): void;
}): Promise<IndexFindings> {
  const attributeFiles = new Set<string>();
  const plainVersions = new Map<string, string>();
  const wanted: string[] = [];
  const pipes: string[] = [];
  await streamNullSeparatedCommand("git", [...safeArgs, "ls-files", "--cached", "--stage", "-v", "-z"], {
    cwd: repoRoot,
    env,
    onEntry(entry) {
      const pathStart = entry.indexOf("\t") + 1;
      const path = entry.slice(pathStart);
      assertInRepository(path);
      const [tag = "", mode = "", object = "", side] = entry.slice(0, pathStart - 1).split(" ");
      if (!isSubmodule(mode)) onPath(path);
      const isSkipped = tag === "S" || tag === "s";
      const takeVersion = (kind = mode) => plainVersions.set(path, `${kind} ${object} 0\t${path}`);
      // In a merge: as it was here, or else on the other side.
      if (side === "2" || (side === "3" && !plainVersions.has(path))) takeVersion();
      // Else one patch would delete an announced file that the other doesn't add. No link is empty.
      else if (EMPTY_FILES.has(object) && !isHidden(tag) && isGone(path))
        takeVersion(mode === "120000" ? "100644" : mode);

      // A sparse checkout leaves out what isn't there.
      const isLeftOut = isSkipped && !findEntry(join(repoRoot, path));
      if (isHidden(tag) && isWanted(path)) wanted.push(path);
      if (isPipe(join(repoRoot, path))) pipes.push(path);
      if (basename(path) === ".gitattributes" && !isLeftOut) attributeFiles.add(path);
    },
  });
  const updates = [
    { options: ["--index-info"], entries: [...plainVersions.values()] },
    { options: ["--no-assume-unchanged", "--stdin"], entries: wanted },
    { options: ["--no-skip-worktree", "--stdin"], entries: wanted },
    // Git gives up at one in a file's place. It can't travel, so the machine gets the file.
    { options: ["--assume-unchanged", "--stdin"], entries: pipes },
  ];
  return { attributeFiles: [...attributeFiles], updates };

  function isGone(path: string): boolean {
    return findEntry(join(repoRoot, path))?.isDirectory() !== false || isBehindLink(repoRoot, path);
  }
}

function isPipe(path: string): boolean {
  try {
    const type = lstatSync(path, { throwIfNoEntry: false });
    return !!type && !isPayload(type);
  } catch {
    // Git passes over what the person may not look at.
    return false;
  }
}
