import type { Dirent } from "node:fs";

const PRODUCT = "Orvane";
const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:\.\d+)?$/;
/** An archive's name begins with the product, or with an identifier that the helper's framework puts in its place. */
const PREFIX = `(?:${PRODUCT}|[0-9a-fA-F-]{36})`;
const DOWNLOAD_FOLDER = new RegExp(`^${PRODUCT} (\\d+\\.\\d+\\.\\d+(?:\\.\\d+)?)$`);
const FULL_ARCHIVE = new RegExp(`^${PREFIX}-(\\d+\\.\\d+\\.\\d+)-(?:arm64|x64)\\.(?:dmg|zip)$`);
const DELTA_ARCHIVE = new RegExp(`^${PREFIX}(\\d+\\.\\d+\\.\\d+\\.\\d+)-\\d+\\.\\d+\\.\\d+\\.\\d+\\.delta$`);

export type UpdateCacheKind = "PersistentDownloads" | "Installation";
type Entry = Pick<Dirent, "isDirectory" | "isFile" | "name">;

/** Finds a cache folder's release by the names directly inside it; null if these have no known form. */
export function readCachedRelease(kind: UpdateCacheKind, entries: readonly Entry[]): string | null {
  if (kind === "PersistentDownloads") {
    const [entry, ...others] = entries;
    return entry?.isDirectory() && others.length === 0 ? (DOWNLOAD_FOLDER.exec(entry.name)?.[1] ?? null) : null;
  }
  const files = entries.filter((entry) => entry.isFile());
  const [archive] = files;
  if (!archive || files.length > 1 || entries.some((entry) => !entry.isFile() && !entry.isDirectory())) return null;
  return (FULL_ARCHIVE.exec(archive.name) ?? DELTA_ARCHIVE.exec(archive.name))?.[1] ?? null;
}

/** Ignores build numbers, so no build of the installed release counts as older. */
export function isOlderRelease(version: string, installedVersion: string): boolean {
  const release = parseRelease(version);
  const installed = parseRelease(installedVersion);
  if (!release || !installed) return false;
  const index = release.findIndex((number, position) => number !== installed[position]);
  return index >= 0 && release[index]! < installed[index]!;
}

export function parseRelease(version: string): number[] | null {
  return VERSION.exec(version)?.slice(1, 4).map(Number) ?? null;
}
