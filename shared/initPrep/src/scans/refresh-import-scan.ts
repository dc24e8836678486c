import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isRecord } from "@orvane/forgebay-core/read-value";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { LocalPrepWarning } from "../local-work/left-here.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";

type ScanField = "agentConfig" | "agentThreadHistory";
type Found = Partial<DesktopLocalPrepState>;

/**
 * Saves what a scan of this computer found, and keeps the person's earlier choices. A failed scan only leaves a
 * warning: the project can go on without it.
 */
export async function refreshImportScan(
  { changeState }: LocalPrepContext,
  {
    createEmpty,
    logTag,
    scan,
    scanField,
    warning,
  }: {
    createEmpty(): Found;
    logTag: string;
    scan(): Promise<Found>;
    scanField: ScanField;
    warning: Pick<LocalPrepWarning, "code" | "message" | "title">;
  },
): Promise<void> {
  const { failures, found } = await scan().then(
    (found) => ({ found, failures: [] }),
    (error) => ({ found: createEmpty(), failures: [errorMessage(error)] }),
  );
  // A stopped scan counts neither as failed nor as having found nothing.
  throwIfStopped();
  for (const error of failures) console.warn(`${logTag} failed`, { error });
  await changeState((state) => {
    const choices = listChoices(state, scanField);
    Object.assign(state, found);
    Object.assign(state[`${scanField}Selection`], choices);
    state.warnings = [
      ...state.warnings.filter(({ code }) => code !== warning.code),
      ...failures.map((error) => ({ ...warning, severity: "warning" as const, details: { error } })),
    ];
  });
}

/** The choices that differ from the defaults. */
function listChoices(state: DesktopLocalPrepState, scanField: ScanField): Record<string, boolean> {
  const items = state[scanField]?.items;
  const defaults = new Map(
    Array.isArray(items) ? items.filter(isRecord).map(({ defaultSelected, id }) => [id, defaultSelected]) : [],
  );
  const selection = Object.entries(state[`${scanField}Selection`]);
  return Object.fromEntries(selection.filter(([id, isSelected]) => isSelected !== defaults.get(id)));
}
