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

/** The traces of a project's setup on this computer. */
export interface LocalSetup {
  localLocks: LocalLocks;
  localPrep: LocalPrepStateSummary;
  /** Whether the key of an uploaded bundle is still on this computer. */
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
 * Deletes the local state of a setup that the service has just said it doesn't know, and returns what is left. State
 * that a running program has locked stays, and so does state that changed since `before`, which was read before asking
 * the service.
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
