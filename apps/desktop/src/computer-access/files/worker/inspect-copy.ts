import type { Stats } from "node:fs";
import { lstat, opendir, realpath, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { judgeLocation, type Places } from "@orvane/forgebay-core/protected-locations";
import type { ComputerAccessCopyInspection, CopyableItem } from "../../computer-access-copy-inspection.ts";

export const COPY_LIMITS = { bytes: 104_857_600, files: 10_000 };

export interface InspectArguments extends Places {
  /** The path as the agent wrote it. */
  rawPath: string;
}

const BATCH_SIZE = 256;

type Counts = Pick<CopyableItem, "cloudOnlyCount" | "fileCount" | "sizeBytes">;

/** Looks at what would be copied. Rejects when the path exists but can't be read. */
export async function inspectCopy({ rawPath, ...places }: InspectArguments): Promise<ComputerAccessCopyInspection> {
  const realPath = await realpath(expandHome(rawPath, places.home)).catch(() => null);
  if (realPath === null) return { status: "not_found" };
  const { isBlocked, isSensitive: sensitive } = await judgeLocation(realPath, places);
  if (isBlocked) return { status: "blocked_path" };

  const details = await stat(realPath);
  const itemKind = details.isFile() ? "file" : details.isDirectory() ? "folder" : null;
  if (!itemKind) return { status: "not_found" };
  const counts = await countItem(realPath, details);
  if (!counts) return { status: "too_large" };
  return { status: "ok", itemKind, realPath, name: basename(realPath), ...counts, sensitive };
}

/** Null when the item exceeds `COPY_LIMITS`. */
export async function countItem(path: string, details: Stats): Promise<Counts | null> {
  const counts = { fileCount: 0, sizeBytes: 0, cloudOnlyCount: 0 };
  const fits = details.isDirectory() ? await countFolder(counts, path) : countFile(counts, details);
  return fits ? counts : null;
}

function expandHome(path: string, home: string): string {
  if (path === "~") return home;
  return path.startsWith("~/") ? join(home, path.slice(2)) : path;
}

/** Returns whether everything counted so far is within `COPY_LIMITS`. */
function countFile(counts: Counts, file: { blocks: number; isFile(): boolean; size: number }): boolean {
  counts.fileCount++;
  if (file.isFile()) {
    counts.sizeBytes += file.size;
    // On macOS, a file that a cloud drive hasn't downloaded takes no blocks.
    if (file.size > 0 && file.blocks === 0) counts.cloudOnlyCount++;
  }
  return counts.fileCount <= COPY_LIMITS.files && counts.sizeBytes <= COPY_LIMITS.bytes;
}

async function countFolder(counts: Counts, top: string): Promise<boolean> {
  const folders = [top];
  for (let folder = folders.pop(); folder !== undefined; folder = folders.pop()) {
    let files: string[] = [];
    const entries = await opendir(folder, { bufferSize: BATCH_SIZE }).catch(ignoreMissing);
    for await (const entry of entries ?? []) {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) folders.push(path);
      else files.push(path);
      if (files.length < BATCH_SIZE) continue;
      if (!(await countFiles(counts, files))) return false;
      files = [];
    }
    if (!(await countFiles(counts, files))) return false;
  }
  return true;
}

async function countFiles(counts: Counts, paths: readonly string[]): Promise<boolean> {
  const files = await Promise.all(paths.map((path) => lstat(path).catch(ignoreMissing)));
  return files.every((file) => !file || countFile(counts, file));
}

/** A program that works in the folder may have deleted an entry since it was listed. */
function ignoreMissing(error: NodeJS.ErrnoException): null {
  if (error.code === "ENOENT") return null;
  throw error;
}
