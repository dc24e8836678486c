import { lstatSync } from "node:fs";
import { basename, join } from "node:path";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { findEntry } from "../git/find-entry.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { isHidden, isSubmodule } from "../git/read-index-facts.ts";
import { streamNullSeparatedCommand } from "../git/stream-null-separated-command.ts";
import { isPayload } from "./payload-entries.ts";
import type { IndexPlace, IndexUpdate } from "./update-index.ts";

/** The ids of an empty file, by SHA-1 and by SHA-256. Files added with "git add -N" (intent to add) have them, too. */
const EMPTY_FILES = new Set([
  "e69de29bb2d1d6434b8b29ae775ad8c2e48c5391",
  "473a0f4c3be8a93681a267e3b1e9a7dcda1185436fe141f7749120a303721813",
]);

export interface IndexFindings {
  /** The ".gitattributes" files, which decide how git converts others. */
  attributeFiles: string[];
  /** After these updates, git makes patches that have all wanted changes and can be applied. */
  updates: IndexUpdate[];
}

/**
 * Lists an index once to find what has to change in it before patches are made. Otherwise, git would pass over files
 * that people have marked as unchanged, even if these are to travel, and would make patches that can't be applied,
 * such as in a merge.
 */
export async function inspectIndex({
  env,
  isWanted,
  onPath,
  repoRoot,
  safeArgs,
}: IndexPlace & {
  /** Whether the patches must hold all changes of a file, even if git is told to ignore them. */
  isWanted(path: string): boolean;
  /** Called for each tracked file, in a merge more than once. */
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
      // In a merge conflict, takes our version, or theirs if we have none.
      if (side === "2" || (side === "3" && !plainVersions.has(path))) takeVersion();
      // A file that was added with "git add -N" and is gone: stages it as an empty file. Otherwise, the second patch
      // would delete it though the first doesn't add it. A link becomes a file, as no link can be empty.
      else if (EMPTY_FILES.has(object) && !isHidden(tag) && isGone(path))
        takeVersion(mode === "120000" ? "100644" : mode);

      // Left out by a sparse checkout, unless the file is here all the same.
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
    // Git fails if a pipe has replaced a tracked file. Pipes can't travel, so the machine gets the file from the index.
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
    // Git, too, passes over what the person has no permission to read.
    return false;
  }
}
