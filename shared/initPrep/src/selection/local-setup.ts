import { rm } from "node:fs/promises";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import {
  type DesktopInitProject,
  resolveDesktopInitPendingDataKeyPath,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import type { ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { type LocalLocks, readLocalLocks } from "./local-locks.ts";
import {
  isRemoteBackedLocalPrepState,
  type LocalPrepStateSummary,
  readLocalPrepStateRecord,
} from "./local-prep-summary.ts";
import { removeScanThreads } from "./remove-scan-threads.ts";

/** What this computer has of a project's setup. */
export interface LocalSetup {
  localLocks: LocalLocks;
  localPrep: LocalPrepStateSummary;
  /** The key of an uploaded bundle still lies here. */
  pendingBundleDataKey: boolean;
  isRemoteBacked: boolean;
}

export async function readLocalSetup(project: DesktopInitProject, processProbe?: ProcessProbe): Promise<LocalSetup> {
  const [localLocks, { parsed, summary }, pendingBundleDataKey] = await Promise.all([
    readLocalLocks(project, processProbe),
    readLocalPrepStateRecord(project),
    exists(resolveDesktopInitPendingDataKeyPath(project)),
  ]);
  const isRemoteBacked = isRemoteBackedLocalPrepState(parsed);
  return { localLocks, localPrep: summary, pendingBundleDataKey, isRemoteBacked };
}

/**
 * Deletes what is left of a setup that the service has just said it doesn't know, and gives what is there then. `before`
 * was read before the service was asked: whatever began since stays.
 */
export async function removeOrphanedSetup(
  project: DesktopInitProject,
  before: LocalSetup,
  processProbe?: ProcessProbe,
): Promise<LocalSetup> {
  const now = await readLocalSetup(project, processProbe);
  const isUnchanged = before.isRemoteBacked && now.localPrep.updatedAt === before.localPrep.updatedAt;
  if (!isUnchanged || now.localLocks.status === "live") return now;
  await removeScanThreads(project);
  await rm(resolveDesktopInitProjectStateDir(project), { recursive: true, force: true });
  return readLocalSetup(project, processProbe);
}
