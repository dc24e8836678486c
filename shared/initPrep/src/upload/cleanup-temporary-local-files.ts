import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { removeTrees } from "@orvane/forgebay-core/remove-trees";
import { resolveBundleStagingDir } from "../staging/bundle-staging-dir.ts";
import { resolveBundleDir } from "./packing/pack-bundle.ts";
import { removePendingDataKey } from "./pending-data-key.ts";

/** Deletes all bundles of a project and the key of the last one. The state must not name them any more. */
export async function cleanupTemporaryLocalFiles(project: DesktopInitProject): Promise<void> {
  await Promise.all([
    removePendingDataKey(project),
    removeTrees(resolveBundleDir(project), resolveBundleStagingDir(project)),
  ]);
}
