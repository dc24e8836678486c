import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { compareSemver } from "./compare-semver.ts";

/** Removes the folders of versions older than the current one. Returns their names. */
export async function removeOlderManagedCodexVersions({
  currentVersion,
  versionsDir,
}: {
  currentVersion: string;
  versionsDir: string;
}): Promise<string[]> {
  const entries = await readdir(versionsDir, { withFileTypes: true });
  const older = entries
    .filter((entry) => entry.isDirectory() && compareSemver(entry.name, currentVersion) === -1)
    .map((entry) => entry.name);
  for (const name of older) await rm(join(versionsDir, name), { recursive: true, force: true });
  return older;
}
