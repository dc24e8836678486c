import { realpath } from "node:fs/promises";
import { dirname } from "node:path";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { readEditableSetupFileContents, snapshotEditableSetupFile } from "../plan/editable-setup-files.ts";
import { snapshotEnvStagingFile } from "../plan/enrich-setup-plan-env-files.ts";
import { resolveShellRcSourcePath } from "../plan/enrich-setup-plan-shell-rc-files.ts";
import { isInFolder, resolveEnvFileArtifactSource } from "../plan/setup-artifact-source.ts";
import type { EnvFileEntry } from "../plan/setup-plan.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepState } from "../state/local-prep-state.ts";
import { findReviewEditableFile, type ReviewEditableFile } from "./find-review-editable-file.ts";
import type { EnvFileRequest, Sent } from "./requests.ts";
import { createUserFacingEnvFileError } from "./user-facing-env-file-error.ts";

/** Replaces the copy of a setup file, which the person may have edited, with the original's present content. */
export async function resetEnvStagingContent(
  context: LocalPrepContext,
  { envFileId }: Sent<EnvFileRequest>,
): Promise<{ content: string }> {
  const projectLayout = await context.claimLayout();
  let content = "";
  await context.changeState(async (state) => {
    assertUploadNotCommitted(state, "setup files");
    const file = findReviewEditableFile(context, state, envFileId);
    if (!(await retake(file, state))) {
      throw createUserFacingEnvFileError("The original setup file is no longer available to reset from.");
    }
    content = await readEditableSetupFileContents(file.copy);
    clearPreparedBundleAfterBundleAffectingChange(state, "setup files");
  });
  return { content };

  async function retake({ copy, envFile, shellRc }: ReviewEditableFile, state: DesktopLocalPrepState) {
    const { homeDir } = context.project;
    if (envFile) {
      const sourcePath = await findEnvFileSource(envFile, state, projectLayout, homeDir);
      return (
        !!sourcePath && snapshotEnvStagingFile({ ...copy, envStagingDir: copy.stagingDir, sourcePath, force: true })
      );
    }
    const sourcePath = shellRc && resolveShellRcSourcePath({ homeDir, shell: shellRc.shell });
    return !!sourcePath && snapshotEditableSetupFile({ ...copy, sourcePath, force: true });
  }
}

/** Null for a file outside the project, unless the person has added it: a page may have made up the plan. */
async function findEnvFileSource(
  envFile: EnvFileEntry,
  { userEnvFiles = [] }: DesktopLocalPrepState,
  projectLayout: DesktopProjectLayout,
  homeDir: string | undefined,
): Promise<string | null> {
  const chosen = userEnvFiles.find(({ id }) => id === envFile.id);
  const { path } = chosen ?? envFile;
  const sourcePath = resolveEnvFileArtifactSource({ entryPath: path, homeDir, projectLayout })?.sourcePath;
  if (!sourcePath) return null;
  return chosen || (await liesInFolder(projectLayout.projectRoot, sourcePath)) ? sourcePath : null;
}

/** Whether the file's folder lies in `folder` once links are resolved. The file itself may be a link that leads out. */
async function liesInFolder(folder: string, path: string): Promise<boolean> {
  try {
    return isInFolder(await realpath(folder), await realpath(dirname(path)));
  } catch {
    return false;
  }
}
