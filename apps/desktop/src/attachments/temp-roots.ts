import { mkdtemp, readdir, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { cutFileName } from "@orvane/forgebay-core/cut-file-name";
import { removeOwnFolder } from "@orvane/forgebay-core/own-folder";

export const TEMP_ROOT_PREFIX = "orvane-desktop-attachment-";
const STALE_TEMP_ROOT_AGE_MS = 24 * 3_600_000;
/** Signs that not every system takes in a file's name. */
const REFUSED_SIGNS = /[\0<>:"|?*\\]/g;

/** A folder for one attachment, which nobody else may open. */
export function createTempRoot(): Promise<string> {
  return mkdtemp(join(tmpdir(), TEMP_ROOT_PREFIX));
}

/** Where a file lies in its temporary folder. What the page sees as its name stays whole. */
export function buildTempFilePath(tempRootPath: string, name: string): string {
  return join(tempRootPath, cutFileName(name.replace(REFUSED_SIGNS, "_")));
}

/** Removes what earlier runs have left. Younger folders may belong to another client that is running. */
export async function removeStaleDesktopAttachmentTempRoots(parentPath: string): Promise<void> {
  const cutOffMs = Date.now() - STALE_TEMP_ROOT_AGE_MS;
  const names = (await readdir(parentPath)).filter((name) => name.startsWith(TEMP_ROOT_PREFIX));
  await Promise.all(
    names.map(async (name) => {
      const path = join(parentPath, name);
      if ((await stat(path)).mtimeMs < cutOffMs) await removeOwnFolder(path);
    }),
  );
}
