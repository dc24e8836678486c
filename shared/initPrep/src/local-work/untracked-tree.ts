import type { UntrackedExclusionNode } from "@orvane/forgebay-core/init-contract/untracked-exclusions";

/** A folder in the tree of a project's untracked files. Its counts grow while the files are listed. */
export interface UntrackedFolder extends UntrackedExclusionNode {
  kind: "directory";
  label: string;
  descendantFileCount: number;
  /** The total size of the files below it, as far as their sizes were read. */
  sizeBytes: number;
  statedDescendantCount: number;
  /** Why the folder's content isn't shown, and whether the folder is left out by default. Null if it's shown whole. */
  collapse: Collapse | null;
  /** Whether it is shown like any other folder, even if it is named like dependencies or build output. */
  isSource: boolean;
  entries: Map<string, UntrackedEntry>;
}

export interface UntrackedFile extends UntrackedExclusionNode {
  kind: "file";
  label: string;
  /** Null if the size wasn't read. */
  sizeBytes: number | null;
  /** Why the file is left out by default; null for most files. */
  heavyReason: string | null;
}

export type UntrackedEntry = UntrackedFile | UntrackedFolder;

export interface Collapse {
  autoExclude: boolean;
  heavyReason: string | null;
}

export function createUntrackedFolder(path = "", collapse: Collapse | null = null): UntrackedFolder {
  const entries: UntrackedFolder["entries"] = new Map();
  return {
    kind: "directory",
    path,
    label: lastSegment(path),
    autoExclude: collapse?.autoExclude ?? false,
    descendantFileCount: 0,
    sizeBytes: 0,
    statedDescendantCount: 0,
    collapse,
    isSource: false,
    entries,
    get children() {
      return entries.values();
    },
  };
}

export interface AddedFile {
  file: UntrackedFile;
  /** The folders around the file, the root first. */
  folders: UntrackedFolder[];
}

export function addUntrackedFile(root: UntrackedFolder, path: string): AddedFile {
  const folders = openFolders(root, path);
  for (const folder of folders) folder.descendantFileCount += 1;
  const file: UntrackedFile = {
    kind: "file",
    path,
    label: lastSegment(path),
    sizeBytes: null,
    autoExclude: false,
    heavyReason: null,
    children: [],
  };
  folders.at(-1)!.entries.set(file.label, file);
  return { file, folders };
}

/** Adds a folder that is shown without its content, unless the tree already has it. */
export function addCollapsedFolder(root: UntrackedFolder, path: string, collapse: Collapse): void {
  const { entries } = openFolders(root, path).at(-1)!;
  const label = lastSegment(path);
  if (!entries.has(label)) entries.set(label, createUntrackedFolder(path, collapse));
}

export function findUntrackedFolder(root: UntrackedFolder, path: string): UntrackedFolder | null {
  let folder = root;
  for (const label of path.split("/")) {
    const entry = folder.entries.get(label);
    if (entry?.kind !== "directory") return null;
    folder = entry;
  }
  return folder;
}

function openFolders(root: UntrackedFolder, path: string): UntrackedFolder[] {
  const folders = [root];
  for (let end = path.indexOf("/"); end >= 0; end = path.indexOf("/", end + 1)) {
    const parent = folders.at(-1)!;
    const folderPath = path.slice(0, end);
    const known = parent.entries.get(lastSegment(folderPath));
    const folder = known?.kind === "directory" ? known : createUntrackedFolder(folderPath);
    if (folder !== known) parent.entries.set(folder.label, folder);
    folders.push(folder);
  }
  return folders;
}

function lastSegment(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
