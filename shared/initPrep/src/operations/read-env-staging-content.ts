import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { readEditableSetupFileContents } from "../plan/editable-setup-files.ts";
import { findReviewEditableFile } from "./find-review-editable-file.ts";

/** The text of a setup file as the machine will get it. */
export async function readEnvStagingContent(
  context: LocalPrepContext,
  { envFileId }: Readonly<JsonRecord>,
): Promise<{ content: string }> {
  const { copy } = findReviewEditableFile(context, await context.loadState(), envFileId);
  return { content: await readEditableSetupFileContents(copy) };
}
