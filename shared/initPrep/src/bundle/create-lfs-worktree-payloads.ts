import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder, writeJsonFile } from "@orvane/forgebay-core/private-file";
import { assertInRepository } from "../git/assert-in-repository.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { type ChosenWork, takesLargeFile } from "../local-work/choose-work.ts";
import type { WorkingFolder } from "../local-work/working-folders.ts";
import { copyPathIntoRoot } from "./copy-path-into-root.ts";
import { mayConvertFiles } from "./may-convert-files.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { streamTrackedPaths } from "./stream-tracked-paths.ts";

/** The manifest's path in a repository's payload. */
export const LFS_MANIFEST_PATH = "lfs-worktree/manifest.json";
/** The pathspec for files that Git LFS manages. */
const LFS_PATHS = ":(attr:filter=lfs)";

/** Lists the copies of files that Git LFS manages: the repository's history has only pointers to them. */
export interface LfsWorktreeManifest {
  version: 1;
  generatedAt: string;
  /** Includes files that are missing here or left out. */
  detectedPathCount: number;
  copiedPathCount: number;
  totalBytes: number;
  files: {
    path: string;
    /** Relative to the manifest's folder. */
    bundlePath: string;
    sizeBytes: number;
  }[];
}

/** Copies the files that Git LFS manages, as they are now. Returns false if there are none, and so no manifest. */
export async function createLfsWorktreePayloads(
  { displayPrefix, leftOut, payloadRoot, repoRoot, totals: { lfsWorktree } }: RepoPayload,
  folders: readonly WorkingFolder[],
  chosen: ChosenWork,
): Promise<boolean> {
  const destinationRoot = await ensurePrivateFolder(join(payloadRoot, "lfs-worktree/files"));
  const files: LfsWorktreeManifest["files"] = [];
  let detectedPathCount = 0;
  const copy = async (path: string) => {
    assertInRepository(path);
    detectedPathCount += 1;
    if (!takesLargeFile(chosen, path)) return;
    const entry = await lstat(join(repoRoot, path)).catch(() => null);
    if (!entry?.isFile() || isBehindLink(repoRoot, path) || leftOut.has(join(repoRoot, path))) return;
    const sizeBytes = await copyPathIntoRoot({
      sourceRoot: repoRoot,
      destinationRoot,
      relativePath: path,
      inventoryAccumulator: lfsWorktree.inventoryAccumulator,
      inventoryDisplayPath: displayPrefix + path,
    });
    files.push({ path, bundlePath: `files/${path}`, sizeBytes });
  };
  for (const { folder, kind, prefix } of folders) {
    // A plain folder's files are all copied with the untracked ones.
    if (kind === "plain" || !(await mayConvertFiles(folder))) continue;
    await streamTrackedPaths(folder, (path) => copy(prefix + path), [LFS_PATHS]);
  }
  if (detectedPathCount === 0) return false;

  const totalBytes = files.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
  const manifestPath = join(payloadRoot, LFS_MANIFEST_PATH);
  await writeJsonFile(manifestPath, {
    version: 1,
    generatedAt: new Date().toISOString(),
    detectedPathCount,
    copiedPathCount: files.length,
    totalBytes,
    files,
  } satisfies LfsWorktreeManifest);
  lfsWorktree.detectedPathCount += detectedPathCount;
  lfsWorktree.copiedPathCount += files.length;
  lfsWorktree.sizeBytes += totalBytes + (await stat(manifestPath)).size;
  return true;
}
