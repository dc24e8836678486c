import { normalizeAgentConfigSelection } from "../agent-config/agent-config-selection.ts";
import { createSetImportSelection } from "./create-set-import-selection.ts";

/** Stores which settings of coding agents travel along. */
export const setAgentConfigSelection = createSetImportSelection({
  label: "agent config selection",
  normalize: (agentConfig, selection) => normalizeAgentConfigSelection({ agentConfig, selection }),
  scanField: "agentConfig",
  selectionField: "agentConfigSelection",
  texts: {
    notScanned: "Run local setup scans before changing agent config.",
    notSelected: "Agent config selection is required.",
    updated: "Agent config import selection was updated.",
  },
});
