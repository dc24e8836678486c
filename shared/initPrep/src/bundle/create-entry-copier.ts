import { constants, copyFileSync, lstatSync, mkdirSync, readlinkSync, symlinkSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { isBehindLink } from "../git/is-behind-link.ts";
import { toGitSpelling } from "../project/copy-rules.ts";
import type { BundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { type LeftOutFiles, NOTHING_LEFT_OUT } from "./find-left-out-files.ts";
import { type InventoryLeafKind, normalizeInventoryDisplayPath } from "./inventory-leaf.ts";

/** How a copy shows in the inventory. */
export interface CopyInventory {
  /** Null for a copy that the inventory doesn't list. */
  inventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  inventoryDisplayPath: string;
  inventoryKind: InventoryLeafKind;
}

/**
 * Copies a file, a link or an empty folder to its place below the destination. Returns the bytes copied, or null if the
 * entry is left out or gone. Synchronous, which takes a tenth of the time for many small files: call it in a worker.
 */
export type EntryCopier = (entry: { path: string; relativePath: string }) => number | null;

export function createEntryCopier({
  destinationPath,
  inventoryAccumulator,
  inventoryDisplayPath,
  inventoryKind,
  leftOut = NOTHING_LEFT_OUT,
}: CopyInventory & { destinationPath: string; leftOut?: Pick<LeftOutFiles, "has"> }): EntryCopier {
  const displayRoot = normalizeInventoryDisplayPath(inventoryDisplayPath);
  let madeFolder = "";
  return copyEntry;

  function copyEntry({ path, ...entry }: Parameters<EntryCopier>[0]): number | null {
    throwIfStopped();
    if (leftOut.has(path)) return null;
    const relativePath = toGitSpelling(entry.relativePath);
    const destination = join(destinationPath, relativePath);
    // Names that aren't Unicode, such as those from old archives, are read with "\ufffd" in them. That spelling doesn't
    // find the file itself, but may find another file behind a link.
    const isStrange = path.includes("\ufffd");
    if (isStrange && isBehindLink(path.slice(0, -entry.relativePath.length), relativePath))
      throw createNameError(relativePath);
    try {
      const type = lstatSync(path);
      makeFolder(type.isDirectory() ? destination : dirname(destination));
      if (type.isDirectory()) return 0;
      if (type.isSymbolicLink()) symlinkSync(readlinkSync(path), destination);
      else if (type.isFile()) copyFile(path, destination);
      else return null;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
      if (isStrange) throw createNameError(relativePath);
      // A tool may have deleted the entry since it was listed.
      return null;
    }
    // Measures the copy, since the source may have grown meanwhile.
    const sizeBytes = lstatSync(destination).size;
    const displayPath = [displayRoot, relativePath].filter(Boolean).join("/");
    inventoryAccumulator?.addInventoryFile({ kind: inventoryKind, path: displayPath, sizeBytes });
    return sizeBytes;
  }

  /** Remembers the last folder, as the files of one folder come one after another. */
  function makeFolder(path: string): void {
    if (path === madeFolder) return;
    // On a disk that ignores case, a link copied earlier may stand in the folder's place.
    const parent = dirname(destinationPath);
    const folder = relative(parent, path);
    if (isBehindLink(parent, join(folder, "file"))) {
      throw new Error(`Another copied file has a link in the place of "${folder}". Leave out one of them.`);
    }
    mkdirSync(path, { recursive: true, mode: 0o700 });
    madeFolder = path;
  }
}

function copyFile(path: string, destination: string): void {
  // Makes a copy-on-write clone where the disk supports it.
  const { COPYFILE_EXCL, COPYFILE_FICLONE } = constants;
  try {
    copyFileSync(path, destination, COPYFILE_FICLONE | COPYFILE_EXCL);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST" || lstatSync(destination).isSymbolicLink()) throw error;
    copyFileSync(path, destination, COPYFILE_FICLONE);
  }
}

function createNameError(path: string): Error {
  const advice = "Rename it, or leave it out, then prepare the bundle again.";
  return new Error(`"${path}" has a name that isn't Unicode. ${advice}`);
}
