import { posix } from "node:path";
import { normalizeRepoRelativePath } from "../project/copy-rules.ts";
import type { PayloadCopy } from "./copy-path-with-inventory.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import { walkPayloadEntries } from "./payload-entries.ts";
import type { PayloadOwnership } from "./payload-ownership.ts";

/** Copies what no other payload has taken. Makes no folder that would stay empty. */
export async function copyPathWithRepoPayloadExclusions({
  sourcePath,
  sourceRoot,
  repoTargetPath,
  repoPayloadOwnership,
  ...target
}: PayloadCopy & {
  /** The source's path as `repoPayloadOwnership` spells it. */
  repoTargetPath: string;
  repoPayloadOwnership: Pick<PayloadOwnership, "has"> | null;
}): Promise<{ copied: boolean; sizeBytes: number }> {
  const targetRoot = normalizeRepoRelativePath(repoTargetPath);
  const copyEntry = createEntryCopier(target);
  const result = { copied: false, sizeBytes: 0 };
  if (repoPayloadOwnership?.has(targetRoot)) return result;

  for await (const entry of walkPayloadEntries(sourcePath, sourceRoot)) {
    if (entry.type.isDirectory() || repoPayloadOwnership?.has(posix.join(targetRoot, entry.relativePath))) continue;
    const sizeBytes = copyEntry(entry);
    result.sizeBytes += sizeBytes ?? 0;
    result.copied ||= sizeBytes !== null;
  }
  return result;
}
