import { isSubmodule } from "../git/read-index-facts.ts";
import type { ChosenWork } from "../local-work/choose-work.ts";
import { isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";
import type { PatchedFile, PatchedFiles } from "./list-patched-files.ts";
import type { IndexUpdate } from "./update-index.ts";

export interface HeldBackChanges {
  /** Updates after which the index has only the chosen changes. */
  updates: IndexUpdate[];
  /** The files that the index has after `updates`, but that differ or are missing in the working folder. */
  changedFiles: string[];
}

/**
 * Keeps the patches free of changes that weren't chosen: the index gets the file's committed version, and git is told
 * to pass over the file in the working folder. Deletions stay in the patches, as they reveal nothing.
 */
export function holdBackChanges({
  chosen,
  onLateChange,
  staged,
  unstaged,
}: {
  chosen: ChosenWork;
  onLateChange(path: string): void;
  staged: PatchedFiles;
  unstaged: PatchedFiles;
}): HeldBackChanges {
  const committed: string[] = [];
  const passedOver: string[] = [];
  const changedFiles: string[] = [];
  for (const path of new Set([...staged.keys(), ...unstaged.keys()])) {
    const since = unstaged.get(path);
    const before = (staged.get(path) ?? since)!;
    const hasContent = [staged.get(path), since].some((file) => file && file.status !== "D");
    if (!hasContent || travels(path)) {
      if (since && since.status !== "A") changedFiles.push(path);
      continue;
    }
    committed.push(`${before.mode} ${before.object} 0\t${path}`);
    if (isNothing(before.mode)) continue;
    (since?.status === "D" ? changedFiles : passedOver).push(path);
  }
  const updates = [
    { options: ["--index-info"], entries: committed },
    { options: ["--assume-unchanged", "--stdin"], entries: passedOver },
  ];
  return { changedFiles: changedFiles.filter((path) => !isSubmoduleChange(unstaged.get(path)!)), updates };

  function travels(path: string): boolean {
    const way = chosen.get(path);
    // People aren't asked about the client's own files. A file whose name isn't Unicode can't be held back: git might
    // find another file by the name that we have.
    if (way === "patch" || way === "staged" || isRepoInitArtifactPath(path) || path.includes("\ufffd")) return true;
    if (!way) onLateChange(path);
    return false;
  }
}

function isNothing(mode: string): boolean {
  return /^0+$/.test(mode);
}

function isSubmoduleChange({ mode, newMode }: PatchedFile): boolean {
  const isOne = (each: string) => isSubmodule(each) || isNothing(each);
  return isOne(mode) && isOne(newMode);
}
