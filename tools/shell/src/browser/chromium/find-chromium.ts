import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

// Debian's launcher script in front of it costs 30 ms.
const DEBIAN_PROGRAM = "/usr/lib/chromium/chromium";
const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** The program named in ORVANE_CHROMIUM, else an installed one. */
export function findChromium(env = process.env): string {
  if (env.ORVANE_CHROMIUM) return env.ORVANE_CHROMIUM;
  const folders = (env.PATH ?? "").split(delimiter);
  const programs = [DEBIAN_PROGRAM, ...NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))];
  return programs.find(isExecutable) ?? "chromium";
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
