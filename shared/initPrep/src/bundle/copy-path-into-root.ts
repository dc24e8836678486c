import { join, sep } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { copyPathWithInventory } from "./copy-path-with-inventory.ts";
import type { CopyInventory } from "./create-entry-copier.ts";

/** Copies a file or folder from one root to the same relative path in another. Returns the number of bytes copied. */
export async function copyPathIntoRoot({
  sourceRoot,
  destinationRoot,
  relativePath,
  inventoryAccumulator = null,
  inventoryDisplayPath = relativePath,
  inventoryKind = "file",
}: {
  sourceRoot: string;
  destinationRoot: string;
  relativePath: string;
} & Partial<CopyInventory>): Promise<number> {
  if (!isSafeRelativePath(relativePath)) {
    throw new Error(`Unsafe relative path in desktop init bundle: ${relativePath}`);
  }
  const path = await findPath(sourceRoot, relativePath);
  return copyPathWithInventory({
    sourcePath: join(sourceRoot, path),
    destinationPath: join(destinationRoot, path),
    sourceRoot,
    inventoryAccumulator,
    inventoryDisplayPath,
    inventoryKind,
  });
}

async function findPath(sourceRoot: string, relativePath: string): Promise<string> {
  // Keeps backslashes if there is such a file: archives made on Windows leave them in names.
  const isName = sep === "/" && relativePath.includes("\\") && !relativePath.split("/").includes("..");
  return isName && (await exists(join(sourceRoot, relativePath)))
    ? relativePath
    : normalizeRepoRelativePath(relativePath);
}
