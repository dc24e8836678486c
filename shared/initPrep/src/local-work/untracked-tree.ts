import type { UntrackedExclusionNode } from "@orvane/forgebay-core/init-contract/untracked-exclusions";

/** The untracked files of a project while they are counted. */
export interface UntrackedFolder extends UntrackedExclusionNode {
  kind: "directory";
  label: string;
  descendantFileCount: number;
  /** Of the files below it whose size was read. */
  sizeBytes: number;
  statedDescendantCount: number;
  /** Set when it is shown without what it holds. */
  collapse: Collapse | null;
  /** Whatever its name says. */
  isSource: boolean;
  entries: Map<string, UntrackedEntry>;
}

export interface UntrackedFile extends UntrackedExclusionNode {
  kind: "file";
  label: string;
  /** Null when it wasn't read. */
  sizeBytes: number | null;
  /** Why it stays at home by default; null for most. */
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
  /** All that it lies in, the root first. */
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

/** Shows a folder without its content, unless it is there already. */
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
