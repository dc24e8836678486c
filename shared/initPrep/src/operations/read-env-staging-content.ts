import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { readEditableSetupFileContents } from "../plan/editable-setup-files.ts";
import { findReviewEditableFile } from "./find-review-editable-file.ts";
import type { EnvFileRequest, Sent } from "./requests.ts";

/** The text of a setup file as the machine will get it. */
export async function readEnvStagingContent(
  context: LocalPrepContext,
  { envFileId }: Sent<EnvFileRequest>,
): Promise<{ content: string }> {
  const { copy } = findReviewEditableFile(context, await context.loadState(), envFileId);
  return { content: await readEditableSetupFileContents(copy) };
}
