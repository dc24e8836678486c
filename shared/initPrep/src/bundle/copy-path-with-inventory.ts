import { type CopyInventory, createEntryCopier } from "./create-entry-copier.ts";
import type { LeftOutFiles } from "./find-left-out-files.ts";
import { walkPayloadEntries } from "./payload-entries.ts";

export interface PayloadCopy extends CopyInventory {
  sourcePath: string;
  destinationPath: string;
  /** Below this folder, files and folders with ignored names are left out. */
  sourceRoot: string;
  leftOut?: Pick<LeftOutFiles, "has">;
}

/** Copies a file, a folder with all that may travel, or a link, which stays a link. Returns the bytes copied. */
export async function copyPathWithInventory({ sourcePath, sourceRoot, ...target }: PayloadCopy): Promise<number> {
  const copyEntry = createEntryCopier(target);
  let sizeBytes = 0;
  for await (const entry of walkPayloadEntries(sourcePath, sourceRoot)) sizeBytes += copyEntry(entry) ?? 0;
  return sizeBytes;
}
