import { resolveDesktopInitEnvStagingDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { EditableSetupFile } from "../plan/editable-setup-files.ts";
import type { EnvFileEntry, ExternalConfigEntry } from "../plan/setup-plan.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";

/** A file of the review that the person may edit, and its entry in the plan. */
export interface ReviewEditableFile {
  copy: EditableSetupFile;
  envFile?: EnvFileEntry;
  shellRc?: ExternalConfigEntry["shellRc"];
}

/** Finds a file of the review by the id of its editable copy, which pages send. */
export function findReviewEditableFile(
  { project }: Pick<LocalPrepContext, "project">,
  state: Pick<DesktopLocalPrepState, "setupReviewState"> | null,
  envFileId: unknown,
): ReviewEditableFile {
  if (!state) throw new Error("Desktop local prep state does not exist.");
  const id = readText(envFileId);
  const stagingDir = resolveDesktopInitEnvStagingDir(project);
  const { envFiles = [], externalConfigs = [] } = state.setupReviewState?.setupPlan ?? {};
  const envFile = envFiles.find((entry) => entry.id === id);
  if (id && envFile) return { copy: { id, kind: "env", stagingDir }, envFile };
  const shellRc = externalConfigs.find((entry) => entry.shellRc?.stagingId === id)?.shellRc;
  if (id && shellRc) return { copy: { id, kind: "shell_rc", stagingDir }, shellRc };
  throw new Error("Unknown editable setup file.");
}
