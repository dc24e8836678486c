import {
  compareInventoryItems,
  type InventoryLeaf,
  type InventoryLeafKind,
  normalizeInventoryDisplayPath,
} from "./inventory-leaf.ts";

export interface BundleInventoryItem {
  /** Unique within its category. */
  id: string;
  kind: "directory" | InventoryLeafKind;
  label: string;
  path: string;
  /** For a folder, `sizeBytes` and `descendantFileCount` are the sums of all that lies below it. */
  sizeBytes: number;
  directFileCount: number;
  descendantFileCount: number;
  children: BundleInventoryItem[];
}

/** Groups the leaves by the folders in their paths. On every level, the largest come first. */
export function buildInventoryTree(category: string, leaves: readonly InventoryLeaf[]): BundleInventoryItem[] {
  const top: BundleInventoryItem[] = [];
  const folders = new Map<string, BundleInventoryItem>();

  for (const [index, leaf] of leaves.entries()) {
    const path = normalizeInventoryDisplayPath(leaf.path ?? leaf.label) || leaf.label;
    const parents = openFolders(path.split("/").filter(Boolean).slice(0, -1));
    for (const folder of parents) {
      folder.sizeBytes += leaf.sizeBytes;
      folder.descendantFileCount += 1;
    }
    const parent = parents.at(-1);
    if (parent) parent.directFileCount += 1;
    (parent?.children ?? top).push({
      id: `${category}:file:${path}:${index}`,
      kind: leaf.kind,
      label: leaf.label,
      path,
      sizeBytes: leaf.sizeBytes,
      directFileCount: 1,
      descendantFileCount: 1,
      children: [],
    });
  }

  for (const { children } of folders.values()) children.sort(compareInventoryItems);
  return top.sort(compareInventoryItems);

  /** Returns the folder for each name of a path, from the outermost inwards. Creates those that are missing. */
  function openFolders(names: readonly string[]): BundleInventoryItem[] {
    const opened: BundleInventoryItem[] = [];
    for (const name of names) {
      const parent = opened.at(-1);
      const path = parent ? `${parent.path}/${name}` : name;
      let folder = folders.get(path);
      if (!folder) {
        folder = createFolder(path, name);
        folders.set(path, folder);
        (parent?.children ?? top).push(folder);
      }
      opened.push(folder);
    }
    return opened;
  }

  function createFolder(path: string, name: string): BundleInventoryItem {
    return {
      id: `${category}:dir:${path}`,
      kind: "directory",
      label: `${name}/`,
      path,
      sizeBytes: 0,
      directFileCount: 0,
      descendantFileCount: 0,
      children: [],
    };
  }
}
