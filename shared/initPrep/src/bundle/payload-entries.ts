import type { Dirent, Stats } from "node:fs";
import { lstat, readdir } from "node:fs/promises";
import { join } from "node:path";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { shouldCopyDesktopInitPath } from "../project/copy-rules.ts";

/** A folder, a regular file or a link. */
export interface PayloadEntry {
  path: string;
  /** Below the source, with "/" between its parts; empty for the source itself. */
  relativePath: string;
  type: EntryType;
}

type EntryType = Pick<Stats, "isDirectory" | "isFile" | "isSymbolicLink">;

/**
 * Lists what travels of a file, link or folder: the source, then what lies in it. Links are never followed. Below
 * `sourceRoot`, files and folders with ignored names are left out, but never the source itself.
 */
export async function* walkPayloadEntries(
  sourcePath: string,
  sourceRoot: string,
  /** Called for each folder below the source. If false, only the folder itself is listed, and nothing in it. */
  shouldEnter: (folder: string) => boolean = () => true,
): AsyncGenerator<PayloadEntry> {
  const source = { path: sourcePath, relativePath: "", type: await lstat(sourcePath) };
  if (!isPayload(source.type) || (await isAppleDoubleSidecarFile(sourcePath))) return;
  yield source;

  const folders: PayloadEntry[] = source.type.isDirectory() ? [source] : [];
  for (let folder = folders.pop(); folder; folder = folders.pop()) {
    for (const type of await listFolder(folder.path)) {
      const path = join(folder.path, type.name);
      if (!isPayload(type) || !(await shouldCopyDesktopInitPath({ candidatePath: path, sourceRoot }))) continue;
      const relativePath = folder.relativePath ? `${folder.relativePath}/${type.name}` : type.name;
      const entry = { path, relativePath, type };
      if (type.isDirectory() && shouldEnter(path)) folders.push(entry);
      yield entry;
    }
  }
}

/** Whether an entry can travel: sockets can't be copied, and a pipe would keep its reader waiting for ever. */
export function isPayload(type: EntryType): boolean {
  return type.isFile() || type.isDirectory() || type.isSymbolicLink();
}

/** Empty for a missing folder: a tool may have deleted it since its parent was listed. */
async function listFolder(path: string): Promise<Dirent[]> {
  return readdir(path, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT") return [];
    throw error;
  });
}
