import { mkdtemp, readdir, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { cutFileName } from "@orvane/forgebay-core/cut-file-name";
import { removeOwnFolder } from "@orvane/forgebay-core/own-folder";

export const TEMP_ROOT_PREFIX = "orvane-desktop-attachment-";
const STALE_TEMP_ROOT_AGE_MS = 24 * 3_600_000;
/** Characters that not every system allows in file names. */
const REFUSED_SIGNS = /[\0<>:"|?*\\]/g;

/** Creates a folder for one attachment. Other users can't open it. */
export function createTempRoot(): Promise<string> {
  return mkdtemp(join(tmpdir(), TEMP_ROOT_PREFIX));
}

/** The path of a file in its temporary folder. Pages still see its unchanged name. */
export function buildTempFilePath(tempRootPath: string, name: string): string {
  return join(tempRootPath, cutFileName(name.replace(REFUSED_SIGNS, "_")));
}

/** Removes folders that earlier runs left more than a day ago. Newer ones may belong to another running client. */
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
