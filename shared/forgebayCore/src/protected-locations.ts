import { readdir, realpath, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { DESKTOP_DEV_APP_NAME, DESKTOP_PROD_APP_NAME } from "./client-names.ts";

/** Where the system and browsers keep sessions, passwords and keys. Computer access copies nothing from there. */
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
  "snap/chromium",
  "snap/firefox",
];
const OWN_PREFIX = ".forgebay";

/** Locations that the person is warned about. */
const SENSITIVE = [".ssh", ".aws", ".gnupg", ".netrc", ".config/gh", ".kube", ".docker/config.json"];

/** Sign-ins that can be copied without a warning. */
const SIGN_INS = [".codex/auth.json", ".claude/.credentials.json", ".git-credentials"];

/** Where systems keep the settings and data of programs. */
const PROGRAM_FOLDERS = [".config", "Library/Application Support", "AppData/Roaming"];

/** Further sign-ins. Many are links to files in a dotfiles folder, which doesn't make that whole folder personal. */
const LINKED_SIGN_INS = [
  ".azure",
  ".cargo/credentials",
  ".cargo/credentials.toml",
  ".claude.json",
  ".local/share/keyrings",
  ".local/share/kwalletd",
  ".my.cnf",
  ".mylogin.cnf",
  ".pgpass",
  ".pypirc",
  "Library/Group Containers/2BUA8C4S2C.com.1password",
  ...PROGRAM_FOLDERS.flatMap((folder) =>
    ["1Password", "gcloud", "glab-cli", "hub", "op"].map((name) => join(folder, name)),
  ),
];

export interface Protection {
  isBlocked: boolean;
  isSensitive: boolean;
  /** Whether any keys, passwords or sessions lie there, blocked and sensitive ones included. */
  isPersonal: boolean;
  /** Like `isPersonal`, but also true for /proc, and for folders with a sign-in to which only a link leads. */
  holdsSignIns: boolean;
}

export interface Places {
  home: string;
  userDataPath: string;
}

/** Expects a path without symlinks. A folder is judged by everything that lies in it. */
export async function judgeLocation(realPath: string, { home, userDataPath }: Places): Promise<Protection> {
  const realHome = await resolveLinks(home);
  const own = await readdir(realHome).then(
    (names) => names.filter((name) => name.startsWith(OWN_PREFIX)),
    () => [],
  );
  const identifyUpwards = createIdentifier();
  const item = await identifyUpwards(realPath);
  const overlapsAny = async (paths: readonly string[], locate = resolveLinks) => {
    const places = await Promise.all(paths.map(async (path) => identifyUpwards(await locate(path))));
    return places.some((place) => isWithin(item, place) || isWithin(place, item));
  };
  const inHome = (names: readonly string[]) => names.map((name) => join(realHome, name));
  const isBlocked =
    isWithin(await identifyUpwards(realHome), item) ||
    (await overlapsAny([userDataPath, ...inHome([...BLOCKED, ...own])]));
  const isSensitive = await overlapsAny(inHome(SENSITIVE));
  // The profile folders of both clients, installed and in development: the session in either gives the same access.
  const profiles = [process.env.XDG_CONFIG_HOME || ".config", ...PROGRAM_FOLDERS].flatMap((folder) =>
    [DESKTOP_PROD_APP_NAME, DESKTOP_DEV_APP_NAME].map((name) => resolve(realHome, folder, name)),
  );
  const isPersonal =
    isBlocked ||
    isSensitive ||
    (await overlapsAny([...profiles, ...inHome(SIGN_INS)])) ||
    (await overlapsAny(inHome(LINKED_SIGN_INS), async (path) => path));
  // On Linux, /proc shows the environment variables of this client, which may include keys.
  const holdsSignIns = isPersonal || realPath.startsWith("/proc/") || (await overlapsAny(inHome(LINKED_SIGN_INS)));
  return { isBlocked, isSensitive, isPersonal, holdsSignIns };
}

/** The ids of the file or folder at a path and of all folders above it. */
type Ancestry = readonly (string | null)[];

function isWithin(place: Ancestry, [folder]: Ancestry): boolean {
  return !!folder && place.includes(folder);
}

/**
 * Identifies folders by device and inode, since one folder can have several paths without links: macOS shows all homes
 * below /System/Volumes/Data, too.
 */
function createIdentifier(): (path: string) => Promise<Ancestry> {
  // Cached, since most paths have the same folders above them.
  const known = new Map<string, Promise<string | null>>();
  return (path) => {
    const paths = [path];
    for (let above = dirname(path); above !== paths.at(-1); above = dirname(above)) paths.push(above);
    for (const each of paths) if (!known.has(each)) known.set(each, identify(each));
    return Promise.all(paths.map((each) => known.get(each)!));
  };
}

/** Returns the device and inode of a file or folder; null if nothing lies at the path. */
function identify(path: string): Promise<string | null> {
  return stat(path, { bigint: true }).then(
    ({ dev, ino }) => `${dev}:${ino}`,
    () => null,
  );
}

/** Returns the path unchanged if nothing lies there. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}
