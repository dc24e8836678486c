import { lstatSync, readFileSync, rmSync, writeFileSync } from "node:fs";

/** How this computer's disk takes names. By them, git would miss that a file's name has changed only in its letters' case. */
const DISK_SETTINGS = /^[ \t]*(?:ignorecase|precomposeunicode)\b[^\n]*\n?/gim;

/** Gives what copied settings then hold; null for a link, which leads to the original. */
export function dropDiskSettings(path: string): string | null {
  if (!lstatSync(path).isFile()) return null;
  const text = readFileSync(path, "latin1");
  const others = text.replace(DISK_SETTINGS, "");
  if (others === text) return text;
  // It may be read-only.
  rmSync(path);
  writeFileSync(path, others, "latin1");
  return others;
}
