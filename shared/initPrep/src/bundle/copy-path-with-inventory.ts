import { copyFile, lstat, mkdir, readlink, symlink } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { BundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { type InventoryLeafKind, normalizeInventoryDisplayPath } from "./inventory-leaf.ts";
import { type PayloadEntry, walkPayloadEntries } from "./payload-entries.ts";

/** How a copy shows in the inventory. */
export interface CopyInventory {
  /** Null for a copy that the inventory doesn't list. */
  inventoryAccumulator: BundleInventoryCategoryAccumulator | null;
  inventoryDisplayPath: string;
  inventoryKind: InventoryLeafKind;
}

export interface PayloadCopy extends CopyInventory {
  sourcePath: string;
  destinationPath: string;
  /** The folder from which on ignored names count. */
  sourceRoot: string;
}

/** Copies a file, a link as a link, or a folder with all that may travel. Gives the bytes copied. */
export async function copyPathWithInventory({ sourcePath, sourceRoot, ...target }: PayloadCopy): Promise<number> {
  const copyEntry = createEntryCopier(target);
  let sizeBytes = 0;
  for await (const entry of walkPayloadEntries(sourcePath, sourceRoot)) {
    if (entry.type.isDirectory()) await makeFolder(join(target.destinationPath, entry.relativePath));
    else sizeBytes += await copyEntry(entry);
  }
  return sizeBytes;
}

/** Copies files and links, one after another, to their places below the destination. */
export function createEntryCopier({
  destinationPath,
  inventoryAccumulator,
  inventoryDisplayPath,
  inventoryKind,
}: CopyInventory & { destinationPath: string }): (entry: PayloadEntry) => Promise<number> {
  const displayRoot = normalizeInventoryDisplayPath(inventoryDisplayPath);
  let madeFolder = "";

  return async ({ path, relativePath, type }) => {
    const destination = join(destinationPath, relativePath);
    // A folder's files come in a row.
    if (dirname(destination) !== madeFolder) {
      madeFolder = dirname(destination);
      await makeFolder(madeFolder);
    }
    if (type.isSymbolicLink()) await symlink(await readlink(path), destination);
    else await copyFile(path, destination);
    // The source may have grown meanwhile.
    const { size } = await lstat(destination);
    const displayPath = [displayRoot, relativePath].filter(Boolean).join("/");
    inventoryAccumulator?.addInventoryFile({ kind: inventoryKind, path: displayPath, sizeBytes: size });
    return size;
  };
}

async function makeFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: 0o700 });
}
