import { join } from "node:path";
import type { UntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import type { ChosenWork } from "../local-work/choose-work.ts";
import { streamNewFiles, streamPlainFolder } from "../local-work/local-work.ts";
import { isNestedRepoEntry } from "../local-work/untracked-defaults.ts";
import type { WorkingFolder } from "../local-work/working-folders.ts";
import type { BundleInventoryCategoryAccumulator } from "./bundle-inventory-category.ts";
import { createEntryCopier } from "./create-entry-copier.ts";
import type { RepoPayload } from "./repo-payload.ts";

/**
 * Copies the new files that weren't left out, and those of the chosen changed files that aren't in a patch. Skips files
 * that a payload has already taken, and marks its own as taken. Returns the size of all copies.
 */
export async function copyUntrackedFiles({
  chosen,
  destinationRoot,
  folders,
  inventoryAccumulator,
  repo: { displayPrefix, leftOut, ownership, repoRoot, totals },
  untrackedExclusionMatcher,
}: {
  chosen?: ChosenWork;
  destinationRoot: string;
  folders: readonly WorkingFolder[];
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
  let copiedCount = 0;
  for (const folder of folders) {
    const copyFiles = () => streamNewFiles(folder, [], (path) => copyNewFile(folder.prefix + path));
    await (folder.kind === "plain" ? copyNestedRepo(folder.prefix, copyFiles) : copyFiles());
  }
  for (const [path, way] of chosen ?? []) {
    // The file's folder may have been replaced by a link.
    if (way === "copy" && !isBehindLink(repoRoot, path)) await copyUnlessTaken(path);
  }
  return sizeBytes;

  async function copyNewFile(path: string): Promise<void> {
    if (untrackedExclusionMatcher?.isExcluded(displayPrefix + path)) return;
    if (!isNestedRepoEntry(path)) return copyUnlessTaken(path);
    await copyNestedRepo(path, () => streamPlainFolder(join(repoRoot, path), (file) => copyNewFile(path + file)));
  }

  /** Notes that a nested repository's history stays here, if any of its files travel. */
  async function copyNestedRepo(path: string, copyFiles: () => Promise<void>): Promise<void> {
    const countBefore = copiedCount;
    await copyFiles();
    if (copiedCount > countBefore) totals.leftHere.nested.push(displayPrefix + path.slice(0, -1));
  }

  async function copyUnlessTaken(path: string): Promise<void> {
    assertInRepository(path);
    const source = join(repoRoot, path);
    if (ownership.has(path) || (await isAppleDoubleSidecarFile(source))) return;
    ownership.add(path);
    const copiedBytes = copyEntry({ path: source, relativePath: path });
    if (copiedBytes === null) return;
    copiedCount += 1;
    sizeBytes += copiedBytes;
  }
}
