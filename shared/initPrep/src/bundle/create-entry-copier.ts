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
 * Copies a file, a link or an empty folder to its place below the destination, and gives the bytes copied; null when it is
 * left out, or gone. Many small files take a tenth of the time without a wait for each, so this belongs in a worker.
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
    // Nobody finds a file by a name in another encoding, as old archives leave it, but perhaps another one behind a link.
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
      // A tool may have deleted it since it was listed.
      return null;
    }
    // The source may have grown meanwhile.
    const sizeBytes = lstatSync(destination).size;
    const displayPath = [displayRoot, relativePath].filter(Boolean).join("/");
    inventoryAccumulator?.addInventoryFile({ kind: inventoryKind, path: displayPath, sizeBytes });
    return sizeBytes;
  }

  /** A folder's files come in a row. */
  function makeFolder(path: string): void {
    if (path === madeFolder) return;
    // A link and a folder whose names differ only in case may have become one here.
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
  // Where the disk can, both share the content until one of them changes.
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
