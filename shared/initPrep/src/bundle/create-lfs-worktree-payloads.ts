import { lstat, stat } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { inspectGit } from "../git/inspection-git.ts";
import { writeJsonFile } from "../state/json-files.ts";
import { copyPathIntoRoot } from "./copy-path-into-root.ts";
import type { RepoPayload } from "./repo-payload.ts";
import { streamTrackedPaths } from "./stream-tracked-paths.ts";

/** In a repository's payload. */
export const LFS_MANIFEST_PATH = "lfs-worktree/manifest.json";
const GIT_CHECK_ATTR_PATH_CHUNK_SIZE = 1_000;

/** Says which of a repository's files Git LFS keeps outside of the history, which only points to them. */
export interface LfsWorktreeManifest {
  version: 1;
  generatedAt: string;
  /** With those that are missing here. */
  detectedPathCount: number;
  copiedPathCount: number;
  totalBytes: number;
  files: {
    path: string;
    /** From the manifest's folder. */
    bundlePath: string;
    sizeBytes: number;
  }[];
}

/** Copies the files that Git LFS manages, as they are now. Answers whether there are any, and so a manifest. */
export async function createLfsWorktreePayloads({
  displayPrefix,
  payloadRoot,
  repoRoot,
  totals: { lfsWorktree },
}: RepoPayload): Promise<boolean> {
  const destinationRoot = await ensurePrivateFolder(join(payloadRoot, "lfs-worktree/files"));
  const files: LfsWorktreeManifest["files"] = [];
  const detectedPathCount = await forEachTrackedLfsManagedPath(repoRoot, async (path) => {
    const entry = await lstat(join(repoRoot, path)).catch(() => null);
    if (!entry?.isFile()) return;
    const sizeBytes = await copyPathIntoRoot({
      sourceRoot: repoRoot,
      destinationRoot,
      relativePath: path,
      inventoryAccumulator: lfsWorktree.inventoryAccumulator,
      inventoryDisplayPath: displayPrefix + path,
    });
    files.push({ path, bundlePath: `files/${path}`, sizeBytes });
  });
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

/** Gives how many there are. */
export async function forEachTrackedLfsManagedPath(
  repoRoot: string,
  onLfsPath: (path: string) => Promise<void>,
): Promise<number> {
  let count = 0;
  let chunk: string[] = [];
  await streamTrackedPaths(repoRoot, (path) => {
    chunk.push(path);
    if (chunk.length >= GIT_CHECK_ATTR_PATH_CHUNK_SIZE) return flush();
  });
  if (chunk.length > 0) await flush();
  return count;

  async function flush(): Promise<void> {
    const input = chunk.join("\0");
    chunk = [];
    const answer = await inspectGit(repoRoot, ["check-attr", "-z", "filter", "--stdin"], { input });
    const fields = answer.split("\0");
    for (let index = 0; index + 2 < fields.length; index += 3) {
      if (fields[index + 2] !== "lfs") continue;
      count += 1;
      await onLfsPath(fields[index]!);
    }
  }
}
