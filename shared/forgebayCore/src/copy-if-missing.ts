import { chmod, constants, copyFile, cp, lstat, mkdir, realpath, rename, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { nameTemporary } from "./replace-file.ts";

/**
 * Copies a folder unless the destination exists; returns whether it did. The copy is made in `stagingDir`, on the same
 * disk, and then moved into place. Otherwise, half a copy would count as a complete one from then on.
 */
export async function copyDirectoryIfMissing({
  source,
  destination,
  stagingDir,
  complete = async () => {},
}: {
  source: string;
  destination: string;
  stagingDir: string;
  /** Adds files to the copy before it is moved into place. */
  complete?: (copy: string) => Promise<void>;
}): Promise<boolean> {
  if ((await isDirectory(destination)) || !(await isDirectory(source))) return false;
  const copy = nameTemporary(join(stagingDir, basename(destination)));
  try {
    await mkdir(dirname(destination), { recursive: true, mode: 0o700 });
    // Keeps relative links relative, and copies the folder behind a link, not the link: otherwise, the copy would lead
    // back into the old folder.
    const options = { recursive: true, preserveTimestamps: true, verbatimSymlinks: true, filter: isCopyable };
    await cp(await realpath(source), copy, options);
    await complete(copy);
    await rename(copy, destination);
    return true;
  } catch (error) {
    await rm(copy, { recursive: true, force: true });
    // Another call may have copied the folder meanwhile.
    if (await isDirectory(destination)) return false;
    throw error;
  }
}

/** A left-over socket of some tool can't be copied and must not stop the rest. */
async function isCopyable(path: string): Promise<boolean> {
  const entry = await lstat(path);
  return entry.isFile() || entry.isDirectory() || entry.isSymbolicLink();
}

export async function copyFileIfMissing(source: string, destination: string): Promise<boolean> {
  if ((await exists(destination)) || !(await exists(source))) return false;
  await mkdir(dirname(destination), { recursive: true, mode: 0o700 });
  await copyFile(source, destination, constants.COPYFILE_EXCL);
  await chmod(destination, 0o600).catch(() => {});
  return true;
}

export async function isDirectory(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isDirectory(),
    () => false,
  );
}

export async function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}
