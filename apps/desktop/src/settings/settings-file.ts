import { readFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { nameSetAside, replaceFile } from "@orvane/forgebay-core/replace-file";
import { jsonrepair } from "jsonrepair";
import { LOG_TAG } from "../foundation/log-tag.ts";

/** Many times what the settings fill. Repairing a text of a megabyte can take minutes, and the start waits for it. */
const LONGEST_REPAIR = 65_536;

/** The settings as text on disk. What a damaged file still says is read, and the file itself outlives the next write. */
export function createSettingsFile(path: string) {
  let isDamaged = false;
  return { readSync, write };

  /** Gives whatever the file holds; undefined without a file or when nothing in it can be read. */
  function readSync(): unknown {
    isDamaged = false;
    let text: string;
    try {
      text = readFileSync(path, "utf8").replace(/^\uFEFF/, "");
    } catch (error) {
      isDamaged = (error as NodeJS.ErrnoException).code !== "ENOENT";
      return undefined;
    }
    try {
      return JSON.parse(text);
    } catch {
      isDamaged = true;
      return salvage(text);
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
    // Its owner may have thrown it away since it was read.
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return;
    throw error;
  }
  console.warn(LOG_TAG, "set a damaged settings file aside", { keptAs });
}

function salvage(text: string): unknown {
  const written = text.replaceAll("\0", "").trimEnd();
  // Where the text breaks off, its last line may hold a part of a value that would pass for a whole one.
  const complete = written.endsWith("}") ? written : written.slice(0, written.lastIndexOf("\n") + 1);
  if (complete.length > LONGEST_REPAIR) return undefined;
  try {
    return JSON.parse(jsonrepair(complete));
  } catch {
    return undefined;
  }
}
