import { randomBytes } from "node:crypto";
import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { mkdir, open, readdir, realpath, rename, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { isProcessRunning } from "./is-process-running.ts";

export interface ReplaceFileOptions {
  mode?: number;
  folderMode?: number;
  /** Replaces a symlink's target, as people may keep the file elsewhere. By default, replaces the symlink itself. */
  followsLink?: boolean;
  /** Runs when the new content is safely on disk, just before it takes the place of `target`. */
  beforeReplace?(target: string): Promise<void>;
}

/** Replaces a file as a whole: readers find the old content or the new, even if this process ends in the middle. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  { mode, folderMode, followsLink = false, beforeReplace }: ReplaceFileOptions = {},
): Promise<void> {
  await mkdir(dirname(path), { recursive: true, mode: folderMode });
  const target = followsLink ? await realpath(path).catch(() => path) : path;
  const temporary = nameTemporary(target);
  await removeAbandonedTemporaries(dirname(target));
  try {
    const file = await open(temporary, "wx", mode);
    try {
      await file.writeFile(content);
      // Without the flush, a power failure after the rename can leave an empty file.
      await file.sync();
    } finally {
      await file.close();
    }
    await beforeReplace?.(target);
    await rename(temporary, target);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** For the end of the process, when nothing can be awaited. */
export function replaceFileSync(
  path: string,
  content: string,
  { mode, folderMode }: Pick<ReplaceFileOptions, "folderMode" | "mode"> = {},
): void {
  mkdirSync(dirname(path), { recursive: true, mode: folderMode });
  const temporary = nameTemporary(path);
  try {
    writeFileSync(temporary, content, { flag: "wx", mode });
    renameSync(temporary, path);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** A name in the same folder, on the same disk, that no other process or run has used. */
export function nameTemporary(path: string): string {
  return join(dirname(path), `${namePrefix(path)}${uniqueSuffix()}`);
}

const sweptFolders = new Set<string>();

/** Deletes temporary files that killed processes have left in a folder: they may hold tokens. */
async function removeAbandonedTemporaries(folder: string): Promise<void> {
  if (sweptFolders.has(folder)) return;
  sweptFolders.add(folder);
  const abandoned = (await readdir(folder).catch(() => [])).filter((name) => {
    const pid = /^\.tmp-.+-(\d+)-\d+-[0-9a-f]{12}$/.exec(name)?.[1];
    return pid && !isProcessRunning(Number(pid));
  });
  await Promise.allSettled(abandoned.map((name) => rm(join(folder, name), { recursive: true, force: true })));
}

/** Deletes the temporary files of processes that were killed while they wrote this file. */
export async function removeTemporaries(path: string): Promise<void> {
  const folder = dirname(path);
  const names = await readdir(folder).catch(() => []);
  const temporaries = names.filter((name) => name.startsWith(namePrefix(path)));
  await Promise.all(temporaries.map((name) => rm(join(folder, name), { force: true })));
}

function namePrefix(path: string): string {
  return `.tmp-${basename(path)}-`;
}

/** Where a damaged file goes, so that its owner can still look into it. */
export function nameSetAside(path: string): string {
  return `${path}.corrupt-${uniqueSuffix()}`;
}

/** The end of a name that no other process or run has used. */
export function uniqueSuffix(): string {
  return `${process.pid}-${Date.now()}-${randomBytes(6).toString("hex")}`;
}
