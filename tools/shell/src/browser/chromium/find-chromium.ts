import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const PLACES = [
  // The program itself: Debian's launcher script, which is on the PATH, takes another 30 ms.
  "/usr/lib/chromium/chromium",
  ...["Chromium", "Google Chrome"].map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`),
];
const NAMES = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable"];

/** The program named in ORVANE_CHROMIUM, else an installed one. */
export function findChromium(env = process.env): string {
  if (env.ORVANE_CHROMIUM) return env.ORVANE_CHROMIUM;
  const folders = (env.PATH ?? "").split(delimiter);
  const programs = [...PLACES, ...NAMES.flatMap((name) => folders.map((folder) => join(folder, name)))];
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
