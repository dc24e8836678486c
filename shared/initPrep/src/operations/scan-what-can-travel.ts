import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { WorkControls } from "./active-local-work.ts";
import { detectGitSigning } from "./detect-git-signing.ts";
import type { LocalPrepContext } from "./local-prep-context.ts";
import { refreshAgentConfigScanForState } from "./refresh-agent-config-scan.ts";
import { refreshAgentThreadHistoryScanForState } from "./refresh-agent-thread-history-scan.ts";

/** Looks on this computer for what can travel along with a project that has begun. Pages see how far it is. */
export async function scanWhatCanTravel(
  context: LocalPrepContext,
  {
    individualAgentSkills,
    projectLayout,
    signal,
    snapshotFields,
  }: WorkControls & { individualAgentSkills: boolean; projectLayout: DesktopProjectLayout },
): Promise<DesktopLocalPrepSnapshot> {
  const announce = () => context.changeState(() => {});
  // Not in the state: after a client that ended meanwhile, it would say so for ever.
  const tell = (currentMessage: string) => {
    signal.throwIfAborted();
    snapshotFields.currentMessage = currentMessage;
    return announce();
  };
  try {
    await tell("Checking local Git signing configuration.");
    await detectGitSigning(context, { projectLayout });
    await tell("Scanning local agent configuration.");
    await refreshAgentConfigScanForState(context, { individualAgentSkills });
    await tell("Scanning local agent thread history.");
    await refreshAgentThreadHistoryScanForState(context, { projectLayout });
    signal.throwIfAborted();
  } finally {
    delete snapshotFields.currentMessage;
  }
  return announce();
}
