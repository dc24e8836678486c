import { dirname, join } from "node:path";
import { askOncePerIndex } from "./ask-once-per-index.ts";
import { assertInRepository } from "./assert-in-repository.ts";
import { findEntry } from "./find-entry.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";
import { streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

/** Facts about a repository's files that only the index holds. */
export interface IndexFacts {
  /** The submodules' paths, whether or not they are checked out. */
  submodules: string[];
  /** The tracked files whose changes git is told to pass over, except those that a sparse checkout leaves out. */
  hidden: string[];
}

export function readIndexFacts(repoRoot: string): Promise<IndexFacts> {
  return askOncePerIndex(repoRoot, "facts", async () => {
    const submodules = new Set<string>();
    const hidden: string[] = [];
    const isThere = createPresenceCheck(repoRoot);
    // ":/" stands for the whole worktree, which `core.worktree` may place above this folder.
    await streamNullSeparatedCommand("git", ["ls-files", "--full-name", "--stage", "-v", "-z", "--", ":/"], {
      cwd: repoRoot,
      env: { ...gitEnvironment(), ...INSPECTION_ENVIRONMENT },
      onEntry(entry) {
        // Skips plain files, as most are.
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

/** Whether git is told to ignore changes of the file on this line of `git ls-files -v`. */
export function isHidden(line: string): boolean {
  return /^[Sa-z]/.test(line);
}

/** Takes an entry that begins with its mode. Like git, ignores the other bits that a hostile index may set there. */
export function isSubmodule(entry: string): boolean {
  const mode = Number.parseInt(entry, 8);
  return (mode & 0o170000) === 0o160000;
}

/** Looks up a missing folder once, not each of its files: a sparse checkout may lack hundreds of thousands of them. */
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
