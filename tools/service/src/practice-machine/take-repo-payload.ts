/*
 * Goes through one repository's part of a bundle: first the manifest of its uncommitted changes,
 * then the parts that the flags and the head commit call for, and last the files in the LFS
 * manifest, if there is one.
 */
import { posix } from "node:path";
import type { LfsWorktreeManifest } from "@orvane/init-prep/bundle/create-lfs-worktree-payloads";
import type { InnerBundleProjectRepo } from "@orvane/init-prep/bundle/create-project-repo-payloads";
import type { DirtyPayloadManifest } from "@orvane/init-prep/bundle/write-dirty-payloads";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import type { BundleFiles } from "./bundle-files.ts";

/** Checks that a repository's files are as the manifests say: without this, nobody would notice a missing one. */
export function takeRepoPayload(
  bundle: BundleFiles,
  { includeDirtyChanges, includeUntrackedArchives }: InnerBundleManifest,
  { lfsWorktreeManifestPath, payloadPath, repoHead }: InnerBundleProjectRepo,
): void {
  const dirtyPath = `${payloadPath}/dirty`;
  const changes = bundle.takeManifest<DirtyPayloadManifest>(`${dirtyPath}/manifest.json`);
  // The list of parts below follows the bundle-wide flags, so the repository's own manifest has to
  // agree with them first.
  if (
    changes.copyLocalChanges !== includeDirtyChanges ||
    changes.includeUntrackedArchives !== includeUntrackedArchives
  ) {
    throw new Error(`The bundle's manifests disagree about the uncommitted changes in "${payloadPath}".`);
  }
  // Without a commit, and with dirty changes but no archives, this gives "git-metadata" and the
  // two patches.
  const parts = [
    "git-metadata",
    ...(repoHead.commit ? ["committed.git.bundle"] : []),
    ...(includeDirtyChanges ? ["dirty/staged.patch", "dirty/unstaged.patch"] : []),
    ...(includeUntrackedArchives ? ["dirty/untracked-files"] : []),
  ];
  // The empty part joins to `payloadPath` itself, the folder around the others.
  for (const part of ["", ...parts]) bundle.take(posix.join(payloadPath, part));
  if (!lfsWorktreeManifestPath) return;
  const { files } = bundle.takeManifest<LfsWorktreeManifest>(lfsWorktreeManifestPath);
  for (const { bundlePath, sizeBytes } of files) {
    // `bundlePath` counts from the manifest's folder: "x/m.json" and "f/1" give "x/f/1".
    bundle.take(posix.join(posix.dirname(lfsWorktreeManifestPath), bundlePath), sizeBytes);
  }
}
