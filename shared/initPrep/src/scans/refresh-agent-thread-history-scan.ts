/*
 * Hands the scan for agent conversations to the shared import routine, which merges the result
 * into the project's state. It takes the whole project layout, where the settings scan takes one
 * repo root.
 */
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import {
  createEmptyDesktopAgentThreadImportScan,
  scanDesktopAgentThreadImportHistory,
} from "../conversations/scan-desktop-agent-thread-import-history.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { refreshImportScan } from "./refresh-import-scan.ts";

/** The code of the warning that a failed scan leaves. */
export const AGENT_THREAD_SCAN_FAILED = "desktop_agent_thread_scan_failed";

/** Looks for conversations with coding agents on this computer. */
export async function refreshAgentThreadHistoryScanForState(
  context: LocalPrepContext,
  { projectLayout }: { projectLayout: DesktopProjectLayout },
): Promise<void> {
  const { env, project } = context;
  // The warning's code must differ from those of other scans: each run first removes the warnings
  // with its own code, so a later success clears an earlier failure and leaves the others alone.
  await refreshImportScan(context, {
    scan: () => scanDesktopAgentThreadImportHistory({ env, homeDir: project.homeDir, projectLayout }),
    createEmpty: createEmptyDesktopAgentThreadImportScan,
    logTag: "[desktop-agent-thread-import-scan]",
    scanField: "agentThreadHistory",
    warning: {
      code: AGENT_THREAD_SCAN_FAILED,
      title: "Agent thread import was skipped",
      message:
        "Desktop setup could not read local Claude or Codex thread history. Setup can continue without importing agent threads.",
    },
  });
}
