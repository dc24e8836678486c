import { lstatSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { getSystemErrorMessage } from "node:util";

/** Returns a message if one of these folders, which may not exist yet, can't be written to; otherwise null. */
export function findWriteObstacle(folders: readonly string[]): string | null {
  for (const folder of folders) {
    try {
      let place = folder;
      while (!lstatSync(place, { throwIfNoEntry: false })) place = dirname(place);
      const trial = mkdtempSync(join(place, "orvane-trial-"));
      try {
        // Also writes a file, since a full disk can still have room for folders.
        writeFileSync(join(trial, "file"), "Is there room?");
      } finally {
        rmSync(trial, { recursive: true });
      }
    } catch (error) {
      return `Orvane can't write in ${folder}: ${getSystemErrorMessage((error as { errno: number }).errno)}.`;
    }
  }
  return null;
}
