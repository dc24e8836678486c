import { lstatSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { getSystemErrorMessage } from "node:util";

/** Why nothing can be written in one of these folders, which may still be missing; null where all of them take files. */
export function findWriteObstacle(folders: readonly string[]): string | null {
  for (const folder of folders) {
    try {
      let place = folder;
      while (!lstatSync(place, { throwIfNoEntry: false })) place = dirname(place);
      const trial = mkdtempSync(join(place, "orvane-trial-"));
      try {
        // On a full disk there is still room for folders.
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
