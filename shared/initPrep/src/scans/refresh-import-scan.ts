import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { LocalPrepWarning } from "../git/shallow-history.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";

/** Keeps what a scan of this computer found. One that fails leaves a warning: the project can go on without. */
export async function refreshImportScan<Found extends Partial<DesktopLocalPrepState>>(
  { changeState }: LocalPrepContext,
  {
    createEmpty,
    logTag,
    scan,
    warning,
  }: {
    createEmpty(): Found;
    logTag: string;
    scan(): Promise<Found>;
    warning: Pick<LocalPrepWarning, "code" | "message" | "title">;
  },
): Promise<void> {
  const { failures, found } = await scan().then(
    (found) => ({ found, failures: [] }),
    (error) => ({ found: createEmpty(), failures: [errorMessage(error)] }),
  );
  for (const error of failures) console.warn(`${logTag} failed`, { error });
  await changeState((state) => {
    Object.assign(state, found);
    state.warnings = [
      ...state.warnings.filter(({ code }) => code !== warning.code),
      ...failures.map((error) => ({ ...warning, severity: "warning" as const, details: { error } })),
    ];
  });
}
