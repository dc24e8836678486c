import { basename } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { type EditableSetupFileKind, resolveEditableSetupFileStagingPath } from "../plan/editable-setup-files.ts";
import { copyPathWithInventory } from "./copy-path-with-inventory.ts";
import type { CopyInventory } from "./create-entry-copier.ts";

/** Puts the person's edited copy of a file into the bundle. */
export async function copyStagedEditableSetupFile({
  destinationPath,
  id,
  stagingDir,
  stagingKind,
  ...inventory
}: {
  destinationPath: string;
  id: string;
  stagingDir: string;
  stagingKind: EditableSetupFileKind;
} & Partial<CopyInventory>): Promise<{ copied: true; sizeBytes: number }> {
  const sourcePath = resolveEditableSetupFileStagingPath({ id, kind: stagingKind, stagingDir });
  if (!(await exists(sourcePath))) {
    throw new Error("The selected setup file copy is missing. Select the file again before preparing the upload.");
  }
  const sizeBytes = await copyPathWithInventory({
    inventoryAccumulator: null,
    inventoryDisplayPath: basename(sourcePath),
    inventoryKind: "setup_artifact",
    ...inventory,
    sourcePath,
    sourceRoot: sourcePath,
    destinationPath,
  });
  return { copied: true, sizeBytes };
}
