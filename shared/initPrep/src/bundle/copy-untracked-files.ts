import { join } from "node:path";
import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { streamGitNullSeparatedPaths } from "../git/stream-git-paths.ts";
import { UNTRACKED_FILES } from "../project/read-untracked-tree.ts";
import { isRepoInitArtifactPath } from "../project/untracked-defaults.ts";
import type { BundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { copyPathIntoRoot } from "./copy-path-into-root.ts";
import type { RepoPayload } from "./repo-payload.ts";

/** Copies the untracked files that nobody left out and no payload has taken, and takes them. Gives the bytes copied. */
export async function copyUntrackedFiles({
  destinationRoot,
  inventoryAccumulator,
  repo: { displayPrefix, ownership, repoRoot },
  untrackedExclusionMatcher,
}: {
  destinationRoot: string;
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  repo: RepoPayload;
  untrackedExclusionMatcher: UntrackedExclusionMatcher | null;
}): Promise<number> {
  await ensurePrivateFolder(destinationRoot);
  let sizeBytes = 0;
  await streamGitNullSeparatedPaths(repoRoot, UNTRACKED_FILES, {
    async onPath(path) {
      const displayPath = displayPrefix + path;
      if (isRepoInitArtifactPath(path) || ownership.has(path)) return;
      if (untrackedExclusionMatcher?.isExcluded(displayPath)) return;
      if (await isAppleDoubleSidecarFile(join(repoRoot, path))) return;
      sizeBytes += await copyPathIntoRoot({
        sourceRoot: repoRoot,
        destinationRoot,
        relativePath: path,
        inventoryAccumulator,
        inventoryDisplayPath: displayPath,
      });
      ownership.add(path);
    },
  });
  return sizeBytes;
}
