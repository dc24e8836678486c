/*
 * Hands the scan for coding agents' settings to the shared import routine, which runs it and saves
 * the findings or, if it fails, an empty result with the warning given here.
 */
import {
  createEmptyDesktopAgentConfigScan,
  scanDesktopAgentConfig,
} from "../agent-config/scan-desktop-agent-config.ts";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { refreshImportScan } from "./refresh-import-scan.ts";

/** The code of the warning that a failed scan leaves. */
export const AGENT_CONFIG_SCAN_FAILED = "desktop_agent_config_scan_failed";

/** Looks for the settings of coding agents on this computer. */
export async function refreshAgentConfigScanForState(
  context: LocalPrepContext,
  { individualAgentSkills }: { individualAgentSkills: boolean },
): Promise<void> {
  const { env, project, repo } = context;
  // A failed scan doesn't make this reject. `scanField` also decides which choices are kept:
  // "agentConfig" leads to `agentConfigSelection` in the state.
  await refreshImportScan(context, {
    scan: () =>
      scanDesktopAgentConfig({
        env,
        homeDir: project.homeDir,
        localRepoRoot: repo.repoRoot,
        individualSkills: individualAgentSkills,
      }),
    createEmpty: createEmptyDesktopAgentConfigScan,
    logTag: "[desktop-agent-config-scan]",
    scanField: "agentConfig",
    warning: {
      code: AGENT_CONFIG_SCAN_FAILED,
      title: "Agent config import was skipped",
      message:
        "Desktop setup could not read local Claude or Codex configuration. Setup can continue without importing agent config.",
    },
  });
}
