import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { clearPreparedBundleAfterBundleAffectingChange } from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import type { SelectionRequest, Sent } from "./requests.ts";

/** Makes an operation that stores which of a scan's findings travel along. */
export function createSetImportSelection({
  label,
  normalize,
  scanField,
  selectionField,
  texts,
}: {
  /** Completes the error "Cannot change … after upload is committed." */
  label: string;
  normalize(scan: Readonly<JsonRecord>, selection: Readonly<JsonRecord>): Record<string, boolean>;
  scanField: "agentConfig" | "agentThreadHistory";
  selectionField: "agentConfigSelection" | "agentThreadHistorySelection";
  texts: { notScanned: string; notSelected: string; updated: string };
}) {
  return async function setImportSelection(
    { changeState }: LocalPrepContext,
    request: Sent<
      SelectionRequest & Pick<DesktopLocalPrepState, "agentConfigSelection" | "agentThreadHistorySelection">
    >,
  ): Promise<DesktopLocalPrepSnapshot> {
    return changeState(async (state: DesktopLocalPrepState) => {
      const scan = state[scanField];
      if (!Array.isArray(scan?.items)) throw new Error(texts.notScanned);
      const selection = asRecord(request.selection) ?? asRecord(request[selectionField]);
      if (!selection) throw new Error(texts.notSelected);
      clearPreparedBundleAfterBundleAffectingChange(state, label);
      state[selectionField] = normalize(scan, selection);
      state.latestError = null;
      state.currentMessage = texts.updated;
    });
  };
}
