import { chmod, mkdir, readdir, rm, stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";
import { isForeignPlace, requireOwnFolder } from "@orvane/forgebay-core/own-folder";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";

/** A file this old is left over from a killed client: no copy takes that long. */
const STALE_COPY_AGE_MS = 3_600_000;

/** Where copies lie until they are uploaded: usually among the system's temporary files. */
export function findCopiesFolder(): string {
  const name = "orvane-computer-access";
  const usual = join(tmpdir(), name);
  return isForeignPlace(usual) ? join(findOwnTemporaryFolder(), name) : usual;
}

/** Makes the folder private: copies can hold keys, and everyone may write to the system's temporary folder. */
export async function ensureCopiesFolder(path: string): Promise<void> {
  await mkdir(path, { recursive: true, mode: PRIVATE_FILE.folderMode });
  await requireOwnFolder(path);
  await chmod(path, PRIVATE_FILE.folderMode);
}

/** Removes old copies, which a killed client has left. Newer ones may belong to another running client. */
export async function removeStaleCopies(folder: string): Promise<void> {
  try {
    await requireOwnFolder(folder);
    for (const name of await readdir(folder)) {
      const path = join(folder, name);
      if ((await stat(path)).mtimeMs < Date.now() - STALE_COPY_AGE_MS) await rm(path, { force: true });
    }
  } catch {
    // Ignores a failure: the folder is missing or isn't ours, or another client was faster.
  }
}
