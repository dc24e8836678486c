/*
 * Takes a file path chosen by the person, checks it, copies the file to the staging folder and
 * lists it in the saved state. The path is resolved against the project's layout first, because
 * the checks and the entry's id depend on the resolved source. The state gets the new entry only
 * after the copy has succeeded; then the review is rebuilt from it and the prepared bundle is
 * cleared.
 */
import { realpath, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { resolveDesktopInitEnvStagingDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readText } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { EDITABLE_SETUP_FILE_MAX_BYTES } from "../plan/editable-setup-files.ts";
import { buildReviewEnvFileEntry, snapshotEnvStagingFile } from "../plan/enrich-setup-plan-env-files.ts";
import { isIgnoredUntrackedRepoFile } from "../plan/env-file-eligibility.ts";
import { findOwningProjectLayoutRepo } from "../plan/find-owning-repo.ts";
import { resolveEnvFileArtifactSource, type SetupArtifactSource } from "../plan/setup-artifact-source.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import { refreshSetupReviewStateFromScans } from "../scans/refresh-setup-review.ts";
import {
  assertUploadNotCommitted,
  clearPreparedBundleAfterBundleAffectingChange,
} from "../state/clear-prepared-bundle.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { ProjectRequest, Sent } from "./requests.ts";
import { createUserFacingEnvFileError } from "./user-facing-env-file-error.ts";

/** Adds an env file of the person's choice to the review, beside those that a scan found. */
export async function addEnvFile(
  context: LocalPrepContext,
  request: Sent<ProjectRequest & { sourcePath: string }>,
): Promise<DesktopLocalPrepSnapshot> {
  const { changeState, project } = context;
  const chosenPath = readText(request.sourcePath);
  if (!chosenPath) throw new Error("A file path is required to add an env file.");
  const projectLayout = await context.claimLayout();
  return changeState(async (state) => {
    // Checked before any work on the file: once the upload is committed, the setup files can't
    // change.
    assertUploadNotCommitted(state, "setup files");
    const entryPath = await withRealFolder(chosenPath);
    const resolvedSource = resolveEnvFileArtifactSource({ entryPath, homeDir: project.homeDir, projectLayout });
    if (!resolvedSource) throw createUserFacingEnvFileError("That file path can't be added.");
    await assertCanBeAdded(resolvedSource, projectLayout);

    const { sourcePath, targetPath } = resolvedSource;
    // A source without a target path is listed under its own path.
    const entry = buildReviewEnvFileEntry({ path: targetPath ?? sourcePath, resolvedSource, source: "user" });
    const userEnvFiles = state.userEnvFiles ?? [];
    // Looks in both lists, so that a file is refused whether a person or a scan added it.
    const listed = [...userEnvFiles, ...(state.setupReviewState?.setupPlan.envFiles ?? [])];
    if (listed.some(({ id }) => id === entry.id)) {
      throw createUserFacingEnvFileError("That file is already in the env files list.");
    }
    // `force` replaces a stale copy: only copies of listed files have edits to keep.
    const file = { envStagingDir: resolveDesktopInitEnvStagingDir(project), id: entry.id, sourcePath, force: true };
    // A failed copy and a thrown error are treated alike. Either way the entry isn't listed, so
    // the list has no file without a copy.
    if (!(await snapshotEnvStagingFile(file).catch(() => false))) {
      throw createUserFacingEnvFileError("That file couldn't be read.");
    }
    state.userEnvFiles = [...userEnvFiles, entry];
    // Has to follow the assignment above, as the review is rebuilt from the state with the new
    // entry in it.
    await refreshSetupReviewStateFromScans({ project, projectLayout, state });
    clearPreparedBundleAfterBundleAffectingChange(state, "setup files");
  });
}

/** Resolves links on the way to the file: one may lead into the project's folder or out of it. */
async function withRealFolder(path: string): Promise<string> {
  // Only the folder is resolved, so the file keeps its name even if it is a link itself. If
  // "/home/link" leads to "/work/shop", "/home/link/.env" becomes "/work/shop/.env". A folder that
  // can't be resolved stays as given.
  const folder = await realpath(dirname(path)).catch(() => dirname(path));
  return join(folder, basename(path));
}

async function assertCanBeAdded(source: SetupArtifactSource, projectLayout: DesktopProjectLayout): Promise<void> {
  const { scope, sourcePath } = source;
  const repo = scope === "repo" ? findOwningProjectLayoutRepo(projectLayout, sourcePath) : null;
  // Files outside the project's repositories skip this check, since git can't have them in the
  // bundle.
  if (repo && !(await isIgnoredUntrackedRepoFile({ repoRoot: repo.repoRoot, sourcePath }))) {
    throw createUserFacingEnvFileError(
      "That file is tracked by Git, so it is already included in your project bundle.",
    );
  }
  // `stat` follows links, so a link to a regular file passes. A missing file gives null and is
  // refused like a folder.
  const info = await stat(sourcePath).catch(() => null);
  if (!info?.isFile()) throw createUserFacingEnvFileError("Only regular files can be added as env files.");
  if (await isAppleDoubleSidecarFile(sourcePath)) throw createUserFacingEnvFileError("That file can't be added.");
  // A file of exactly the maximum size is still accepted.
  if (info.size > EDITABLE_SETUP_FILE_MAX_BYTES) {
    throw createUserFacingEnvFileError("That file is too large to add as an env file.");
  }
}
