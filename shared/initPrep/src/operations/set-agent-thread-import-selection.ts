import { normalizeAgentThreadHistorySelection } from "../conversations/agent-thread-history-selection.ts";
import { createSetImportSelection } from "./create-set-import-selection.ts";

/** Stores which conversations with coding agents travel along. */
export const setAgentThreadImportSelection = createSetImportSelection({
  label: "agent thread import selection",
  normalize: (agentThreadHistory, selection) => normalizeAgentThreadHistorySelection({ agentThreadHistory, selection }),
  scanField: "agentThreadHistory",
  selectionField: "agentThreadHistorySelection",
  texts: {
    notScanned: "Run local setup scans before changing agent threads.",
    notSelected: "Agent thread import selection is required.",
    updated: "Agent thread import selection was updated.",
  },
});
