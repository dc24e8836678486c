import { join } from "node:path";
import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { UNTRACKED_FILES } from "../local-work/read-untracked-tree.ts";
import { isNestedRepoEntry, isRepoInitArtifactPath } from "../local-work/untracked-defaults.ts";
import type { BundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { streamNestedRepoFiles } from "./stream-nested-repo-files.ts";
import { streamSubmoduleChanges } from "./stream-submodule-changes.ts";

/** Copies the untracked files that nobody left out and no payload has taken, and takes them. Gives the bytes copied. */
export async function copyUntrackedFiles({
  destinationRoot,
  includeSubmoduleChanges = false,
  inventoryAccumulator,
  repo: { displayPrefix, leftOut, ownership, repoRoot },
  untrackedExclusionMatcher,
}: {
  destinationRoot: string;
  /** Also all that isn't committed in submodules. */
  includeSubmoduleChanges?: boolean;
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  repo: RepoPayload;
  untrackedExclusionMatcher: UntrackedExclusionMatcher | null;
}): Promise<number> {
  const copyEntry = createEntryCopier({
    destinationPath: await ensurePrivateFolder(destinationRoot),
    inventoryAccumulator,
    inventoryDisplayPath: displayPrefix,
    inventoryKind: "file",
    leftOut,
  });
  let sizeBytes = 0;
  await streamGitNullSeparatedPaths(repoRoot, UNTRACKED_FILES, { onPath: copyUnlessTaken });
  if (includeSubmoduleChanges) await streamSubmoduleChanges(repoRoot, copyUnlessTaken);
  return sizeBytes;

  async function copyUnlessTaken(path: string): Promise<void> {
    assertInRepository(path);
    if (isRepoInitArtifactPath(path) || ownership.has(path)) return;
    if (untrackedExclusionMatcher?.isExcluded(displayPrefix + path)) return;
    const source = join(repoRoot, path);
    if (await isAppleDoubleSidecarFile(source)) return;
    ownership.add(path);
    if (isNestedRepoEntry(path)) await streamNestedRepoFiles(source, (file) => copyUnlessTaken(path + file));
    else sizeBytes += copyEntry({ path: source, relativePath: path }) ?? 0;
  }
}
