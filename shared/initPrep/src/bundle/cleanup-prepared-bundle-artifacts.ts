import { rm } from "node:fs/promises";
import { readText } from "@orvane/forgebay-core/read-value";

interface BundleFiles {
  stagingRoot: string;
  tarPath?: string;
  encryptedPath?: string;
}

/**
 * Deletes the files of a prepared bundle, but for those that its successor names too. They hold copies of what the person
 * chose, so none may stay behind.
 */
export async function cleanupPreparedBundleArtifacts(
  bundle: BundleFiles | null,
  successor: BundleFiles | null = null,
): Promise<void> {
  const kept = listFiles(successor);
  const dropped = listFiles(bundle).filter((path) => !kept.includes(path));
  await Promise.all(dropped.map((path) => rm(path, { recursive: true, force: true })));
}

function listFiles(bundle: BundleFiles | null): string[] {
  return [bundle?.stagingRoot, bundle?.tarPath, bundle?.encryptedPath].map(readText).filter(Boolean);
}
