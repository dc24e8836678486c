import { randomBytes } from "node:crypto";
import { chmod, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";

/** Replaces a file as a whole, readable by its owner alone; a failed write leaves the old file. */
export async function writeJsonAtomic(path: string, value: unknown): Promise<void> {
  const folder = dirname(path);
  const unique = `${process.pid}-${Date.now()}-${randomBytes(6).toString("hex")}`;
  const temporary = join(folder, `.tmp-${basename(path)}-${unique}`);
  await mkdir(folder, { recursive: true, mode: 0o700 });
  try {
    await writeFile(temporary, JSON.stringify(value, null, 2), { mode: 0o600 });
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true });
    throw error;
  }
  await chmod(path, 0o600).catch(() => {});
}
