import { resolveDesktopInitEnvStagingDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { deleteEditableSetupFile } from "../plan/editable-setup-files.ts";
import { refreshSetupReviewStateFromScans } from "../scans/refresh-setup-review.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { EnvFileRequest, Sent } from "./requests.ts";
import { createUserFacingEnvFileError } from "./user-facing-env-file-error.ts";

/** Removes an env file that the person has added, together with its copy. */
export async function removeEnvFile(
  context: LocalPrepContext,
  request: Sent<EnvFileRequest>,
): Promise<DesktopLocalPrepSnapshot> {
  const { changeState, project } = context;
  const id = readText(request.envFileId);
  const projectLayout = await context.claimLayout();
  return changeState(async (state) => {
    assertUploadNotCommitted(state, "setup files");
    const userEnvFiles = state.userEnvFiles ?? [];
    const others = userEnvFiles.filter((entry) => entry.id !== id);
    if (others.length === userEnvFiles.length) {
      throw createUserFacingEnvFileError("Only files you added can be removed. Uncheck agent-detected files instead.");
    }
    state.userEnvFiles = others;
    // Deletes the copy before the refresh, which makes a new one if a scan has found the file, too.
    await deleteEditableSetupFile({ id, kind: "env", stagingDir: resolveDesktopInitEnvStagingDir(project) });
    await refreshSetupReviewStateFromScans({ project, projectLayout, state });
    clearPreparedBundleAfterBundleAffectingChange(state, "setup files");
  });
}
