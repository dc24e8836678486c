import { readText } from "@orvane/forgebay-core/read-value";
import { removeTrees } from "@orvane/forgebay-core/remove-trees";

interface BundleFiles {
  stagingRoot: string;
  tarPath?: string;
  encryptedPath?: string;
}

/**
 * Deletes a prepared bundle's files, except those that its successor names as well. None may stay behind, since they
 * hold copies of what the person chose.
 */
export async function cleanupPreparedBundleArtifacts(
  bundle: BundleFiles | null,
  successor: BundleFiles | null = null,
): Promise<void> {
  const kept = listFiles(successor);
  await removeTrees(...listFiles(bundle).filter((path) => !kept.includes(path)));
}

function listFiles(bundle: BundleFiles | null): string[] {
  return [bundle?.stagingRoot, bundle?.tarPath, bundle?.encryptedPath].map(readText).filter(Boolean);
}
