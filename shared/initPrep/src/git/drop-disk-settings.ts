import { lstatSync, readFileSync, rmSync, writeFileSync } from "node:fs";

/** Settings for this computer's file system. On a machine, git would miss renames that only change the case. */
const DISK_SETTINGS = /^[ \t]*(?:ignorecase|precomposeunicode)\b[^\n]*\n?/gim;

/** Removes `DISK_SETTINGS` from a copied file and returns the rest. Null for a link, which leads to the original. */
export function dropDiskSettings(path: string): string | null {
  if (!lstatSync(path).isFile()) return null;
  const text = readFileSync(path, "latin1");
  const others = text.replace(DISK_SETTINGS, "");
  if (others === text) return text;
  // Replaces the file, since it may be read-only.
  rmSync(path);
  writeFileSync(path, others, "latin1");
  return others;
}
