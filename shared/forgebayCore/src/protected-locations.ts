import { readdir, realpath } from "node:fs/promises";
import { join, sep } from "node:path";

/** Sessions, passwords and keys of browsers and of this product: nobody may copy them. */
const BLOCKED = [
  "Library/Keychains",
  "Library/Cookies",
  "Library/Safari",
  "Library/Containers/com.apple.Safari",
  "Library/Application Support/Google/Chrome",
  "Library/Application Support/Chromium",
  "Library/Application Support/BraveSoftware",
  "Library/Application Support/Microsoft Edge",
  "Library/Application Support/Arc",
  "Library/Application Support/Firefox",
  ".config/google-chrome",
  ".config/chromium",
  ".config/BraveSoftware",
  ".mozilla",
];
const OWN_PREFIX = ".forgebay";

/** The person is warned of these. */
const SENSITIVE = [".ssh", ".aws", ".gnupg", ".netrc", ".config/gh", ".kube", ".docker/config.json"];

export interface Protection {
  isBlocked: boolean;
  isSensitive: boolean;
}

export interface Places {
  home: string;
  userDataPath: string;
}

/** What holds for a path without links. A folder counts as what it has in it. */
export async function judgeLocation(realPath: string, { home, userDataPath }: Places): Promise<Protection> {
  const realHome = await resolveLinks(home);
  const resolveAll = (names: readonly string[]) => Promise.all(names.map((name) => resolveLinks(join(realHome, name))));
  const own = await readdir(realHome).then(
    (names) => names.filter((name) => name.startsWith(OWN_PREFIX)),
    () => [],
  );
  const blocked = [await resolveLinks(userDataPath), ...(await resolveAll([...BLOCKED, ...own]))];
  const sensitive = await resolveAll(SENSITIVE);
  const overlaps = (location: string) => isWithin(realPath, location) || isWithin(location, realPath);
  return { isBlocked: isWithin(realHome, realPath) || blocked.some(overlaps), isSensitive: sensitive.some(overlaps) };
}

function isWithin(path: string, folder: string): boolean {
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}

/** As written when there is nothing. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}
