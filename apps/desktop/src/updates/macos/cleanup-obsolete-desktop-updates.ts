import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { DESKTOP_PROD_APP_ID } from "../../foundation/app-identity.ts";
import { LOG_TAG } from "../log-tag.ts";
import { isOlderRelease, parseRelease, readCachedRelease, type UpdateCacheKind } from "./obsolete-update-names.ts";

const CACHE_ROOT = ["Library", "Caches", DESKTOP_PROD_APP_ID, "org.sparkle-project.Sparkle"];
const CACHE_KINDS: readonly UpdateCacheKind[] = ["PersistentDownloads", "Installation"];

/**
 * Deletes what the macOS updater helper keeps of releases older than the installed one. The helper may be at work in
 * the same cache, so whatever is not provably old stays.
 */
export async function cleanupObsoleteDesktopUpdates({
  homeDir,
  installedVersion,
}: {
  homeDir: string;
  installedVersion: string;
}): Promise<void> {
  if (!parseRelease(installedVersion)) return;
  let root = homeDir;
  for (const name of CACHE_ROOT) {
    root = join(root, name);
    if (!(await isRealDirectory(root))) return;
  }
  for (const kind of CACHE_KINDS) {
    const kindDir = join(root, kind);
    if (!(await isRealDirectory(kindDir))) continue;
    for (const entry of await readdir(kindDir, { withFileTypes: true })) {
      if (entry.isDirectory()) await removeIfObsolete(join(kindDir, entry.name), kind, installedVersion);
    }
  }
}

async function removeIfObsolete(path: string, kind: UpdateCacheKind, installedVersion: string): Promise<void> {
  try {
    const release = readCachedRelease(kind, await readdir(path, { withFileTypes: true }));
    if (!release || !isOlderRelease(release, installedVersion)) return;
    await rm(path, { recursive: true });
    console.info(LOG_TAG, "obsolete updater cache removed", { path, installedVersion, status: "removed" });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    console.warn(LOG_TAG, "updater cache cleanup failed", { path, status: "error", error: errorMessage(error) });
  }
}

/** A link counts as no folder: it could lead out of the cache. */
async function isRealDirectory(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isDirectory();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}
