import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { writeEditableSetupFileContents } from "../plan/editable-setup-files.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import { findReviewEditableFile } from "./find-review-editable-file.ts";
import type { EnvFileContentRequest, Sent } from "./requests.ts";

/** Changes a setup file for the machine. The original stays as it is. */
export async function writeEnvStagingContent(
  context: LocalPrepContext,
  { content, envFileId }: Sent<EnvFileContentRequest>,
): Promise<{ ok: true }> {
  await context.changeState(async (state) => {
    assertUploadNotCommitted(state, "setup files");
    const { copy } = findReviewEditableFile(context, state, envFileId);
    await writeEditableSetupFileContents({ ...copy, content: typeof content === "string" ? content : "" });
    clearPreparedBundleAfterBundleAffectingChange(state, "setup files");
  });
  return { ok: true };
}
