import { mkdtemp, readdir, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { removeOwnFolder } from "@orvane/forgebay-core/private-file";

export const TEMP_ROOT_PREFIX = "orvane-desktop-attachment-";
const STALE_TEMP_ROOT_AGE_MS = 24 * 3_600_000;
const MAX_NAME_BYTES = 255;
/** Signs that not every system takes in a file's name. */
const REFUSED_SIGNS = /[\0<>:"|?*\\]/g;

/** A folder for one attachment, which nobody else may open. */
export function createTempRoot(): Promise<string> {
  return mkdtemp(join(tmpdir(), TEMP_ROOT_PREFIX));
}

/** Where a file lies in its temporary folder. What the page sees as its name stays whole. */
export function buildTempFilePath(tempRootPath: string, name: string): string {
  const bytes = Buffer.from(name.replace(REFUSED_SIGNS, "_")).subarray(0, MAX_NAME_BYTES);
  // Told that more is to come, the decoder keeps back a character that was cut in two.
  return join(tempRootPath, new TextDecoder().decode(bytes, { stream: true }));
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
