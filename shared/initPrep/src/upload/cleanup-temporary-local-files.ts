import { rm } from "node:fs/promises";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { resolveBundleDir } from "./packing/pack-bundle.ts";
import { removePendingDataKey } from "./pending-data-key.ts";

/** Deletes all bundles of a project and the key of the last one. The state must not name them any more. */
export async function cleanupTemporaryLocalFiles(project: DesktopInitProject): Promise<void> {
  const folders = [resolveBundleDir(project), join(resolveDesktopInitProjectStateDir(project), "bundle-staging")];
  await Promise.all([
    removePendingDataKey(project),
    ...folders.map((folder) => rm(folder, { recursive: true, force: true })),
  ]);
}
