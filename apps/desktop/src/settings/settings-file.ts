import { readFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { nameSetAside, replaceFile } from "@orvane/forgebay-core/replace-file";
import { LOG_TAG } from "./log-tag.ts";

/** The settings as text on disk. The next write renames a damaged file, so that it can still be repaired. */
export function createSettingsFile(path: string) {
  let isDamaged = false;
  return { readSync, write };

  /** Gives whatever the file holds; undefined without a file or when it is damaged. */
  function readSync(): unknown {
    isDamaged = false;
    try {
      return JSON.parse(readFileSync(path, "utf8").replace(/^\uFEFF/, ""));
    } catch (error) {
      isDamaged = (error as NodeJS.ErrnoException).code !== "ENOENT";
      return undefined;
    }
  }

  async function write(settings: object): Promise<void> {
    await replaceFile(path, `${JSON.stringify(settings, null, 2)}\n`, {
      followsLink: true,
      beforeReplace: isDamaged ? setAside : undefined,
    });
    isDamaged = false;
  }
}

async function setAside(path: string): Promise<void> {
  const keptAs = nameSetAside(path);
  try {
    await rename(path, keptAs);
  } catch (error) {
    // The user may have deleted it since it was read.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    throw error;
  }
  console.warn(LOG_TAG, "set a damaged settings file aside", { keptAs });
}
