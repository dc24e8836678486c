import { join, sep } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { copyPathWithInventory } from "./copy-path-with-inventory.ts";
import type { CopyInventory } from "./create-entry-copier.ts";

/** Copies what lies at a path below one folder to the same path below another. Gives the bytes copied. */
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
  // Archives made on Windows leave files with a backslash in their name.
  const isName = sep === "/" && relativePath.includes("\\") && !relativePath.split("/").includes("..");
  return isName && (await exists(join(sourceRoot, relativePath)))
    ? relativePath
    : normalizeRepoRelativePath(relativePath);
}
