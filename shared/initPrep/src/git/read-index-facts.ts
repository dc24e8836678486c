import { dirname, join } from "node:path";
import { askOncePerIndex } from "./ask-once-per-index.ts";
import { assertInRepository } from "./assert-in-repository.ts";
import { findEntry } from "./find-entry.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";
import { streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

/** What only the index says of a repository's files. */
export interface IndexFacts {
  /** Their paths, be they checked out or not. */
  submodules: string[];
  /** The tracked files whose changes git is told to pass over, but for those that a sparse checkout leaves out. */
  hidden: string[];
}

export function readIndexFacts(repoRoot: string): Promise<IndexFacts> {
  return askOncePerIndex(repoRoot, "facts", async () => {
    const submodules = new Set<string>();
    const hidden: string[] = [];
    const isThere = createPresenceCheck(repoRoot);
    // The files may begin above this folder.
    await streamNullSeparatedCommand("git", ["ls-files", "--full-name", "--stage", "-v", "-z", "--", ":/"], {
      cwd: repoRoot,
      env: { ...gitEnvironment(), ...INSPECTION_ENVIRONMENT },
      onEntry(entry) {
        // Most are plain files.
        if (entry.startsWith("H 100")) return;
        const path = entry.slice(entry.indexOf("\t") + 1);
        if (isSubmodule(entry.slice(2))) {
          assertInRepository(path);
          if (path.includes("\ufffd"))
            throw new Error(`The submodule "${path}" has a name that isn't Unicode. Rename it.`);
          submodules.add(path);
        } else if (isHidden(entry) && isThere(path)) hidden.push(path);
      },
    });
    return { submodules: [...submodules], hidden };
  });
}

/** Takes a line of `git ls-files -v`. */
export function isHidden(line: string): boolean {
  return /^[Sa-z]/.test(line);
}

/** Takes an entry's mode, whatever follows it. As git does, it overlooks what a hostile index adds there. */
export function isSubmodule(entry: string): boolean {
  const mode = Number.parseInt(entry, 8);
  return (mode & 0o170000) === 0o160000;
}

/** A sparse checkout may lack hundreds of thousands of files, mostly with their folders. */
function createPresenceCheck(root: string): (path: string) => boolean {
  let missingFolder: string | null = null;
  return (path) => {
    if (missingFolder && path.startsWith(missingFolder)) return false;
    if (findEntry(join(root, path))) return true;
    const folder = dirname(path);
    missingFolder = findEntry(join(root, folder)) ? null : `${folder}/`;
    return false;
  };
}
