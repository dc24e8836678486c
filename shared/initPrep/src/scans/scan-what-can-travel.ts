import { runUntilStopped } from "@orvane/forgebay-core/stop-signal";
import type { WorkControls } from "../context/active-local-work.ts";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import { detectGitSigning } from "./detect-git-signing.ts";
import { AGENT_CONFIG_SCAN_FAILED, refreshAgentConfigScanForState } from "./refresh-agent-config-scan.ts";
import {
  AGENT_THREAD_SCAN_FAILED,
  refreshAgentThreadHistoryScanForState,
} from "./refresh-agent-thread-history-scan.ts";

/**
 * Looks on this computer for what can travel beside the project's files: the signing of commits, agent settings and
 * conversations. Signing is detected only once, the rest again if `looksAgain` is set. The person's choices stay.
 */
export async function scanWhatCanTravel(
  context: LocalPrepContext,
  {
    individualAgentSkills,
    looksAgain,
    projectLayout,
    signal,
    snapshotFields,
  }: WorkControls & { individualAgentSkills: boolean; looksAgain: boolean; projectLayout: DesktopProjectLayout },
): Promise<void> {
  const unknown = findUnknown(await context.requireState());
  // The message isn't saved in the state: if the client ended meanwhile, it would stay there.
  const tell = (currentMessage: string) => {
    signal.throwIfAborted();
    snapshotFields.currentMessage = currentMessage;
    return context.changeState(() => {});
  };
  try {
    if (unknown.gitSigning) {
      await tell("Checking local Git signing configuration.");
      const { env } = await captureShellEnvironment({ cwd: context.repo.repoRoot, env: context.env });
      await detectGitSigning(context, { env, projectLayout });
    }
    if (looksAgain || unknown.agentConfig) {
      await tell("Scanning local agent configuration.");
      await runUntilStopped(signal, () => refreshAgentConfigScanForState(context, { individualAgentSkills }));
    }
    if (looksAgain || unknown.agentThreads) {
      await tell("Scanning local agent thread history.");
      await runUntilStopped(signal, () => refreshAgentThreadHistoryScanForState(context, { projectLayout }));
    }
    signal.throwIfAborted();
  } finally {
    delete snapshotFields.currentMessage;
  }
}

/** Whether one of these scans hasn't run yet, or has failed. */
export function isAnythingUnknown(state: DesktopLocalPrepState): boolean {
  return Object.values(findUnknown(state)).includes(true);
}

function findUnknown({ agentConfig, agentThreadHistory, gitSigningSetup, warnings }: DesktopLocalPrepState) {
  const hasFailed = (warning: string) => warnings.some(({ code }) => code === warning);
  return {
    gitSigning: !gitSigningSetup,
    agentConfig: !agentConfig || hasFailed(AGENT_CONFIG_SCAN_FAILED),
    agentThreads: !agentThreadHistory || hasFailed(AGENT_THREAD_SCAN_FAILED),
  };
}
