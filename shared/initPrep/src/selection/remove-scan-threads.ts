import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitScanLogDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { findCodexRolloutPathForThreadId } from "./find-codex-rollout-path-for-thread-id.ts";

/**
 * Deletes the agent's threads of a project's scans: they quote the files that it has read. The agent's home has the
 * threads of all projects, and only the scan logs say which ones belong to this project.
 */
export async function removeScanThreads(project: DesktopInitProject): Promise<void> {
  const logDir = resolveDesktopInitScanLogDir(project);
  for (const name of await readdir(logDir).catch(() => [])) {
    if (!name.endsWith(".meta.json")) continue;
    const { codexHome, finalThreadId } = readRecord((await readJsonRecord(join(logDir, name)))?.codexExec);
    const thread = { codexHome: readText(codexHome), threadId: readText(finalThreadId) };
    const path = await findCodexRolloutPathForThreadId(thread);
    if (path) await rm(path, { force: true });
  }
}
