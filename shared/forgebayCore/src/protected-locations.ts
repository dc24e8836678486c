import { readdir, realpath, stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { DESKTOP_DEV_APP_NAME, DESKTOP_PROD_APP_NAME } from "./client-names.ts";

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
  "snap/chromium",
  "snap/firefox",
];
const OWN_PREFIX = ".forgebay";

/** The person is warned of these. */
const SENSITIVE = [".ssh", ".aws", ".gnupg", ".netrc", ".config/gh", ".kube", ".docker/config.json"];

/** Sign-ins of which a copy brings no warning. */
const SIGN_INS = [".codex/auth.json", ".claude/.credentials.json", ".git-credentials"];

/** Where systems keep what belongs to one program. */
const PROGRAM_FOLDERS = [".config", "Library/Application Support", "AppData/Roaming"];

/** Further sign-ins. Many lie among people's dotfiles, with a link here: that makes no secret of a project's other dotfiles. */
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
  /** Whether any keys, passwords or sessions lie there: those above, or others. */
  isPersonal: boolean;
  /** The same, also where a sign-in lies there only as a link leads to it. */
  holdsSignIns: boolean;
}

export interface Places {
  home: string;
  userDataPath: string;
}

/** What holds for a path without links. A folder counts as what it has in it. */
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
  // Of either client: whichever runs, the other one's session is as good.
  const profiles = [process.env.XDG_CONFIG_HOME || ".config", ...PROGRAM_FOLDERS].flatMap((folder) =>
    [DESKTOP_PROD_APP_NAME, DESKTOP_DEV_APP_NAME].map((name) => resolve(realHome, folder, name)),
  );
  const isPersonal =
    isBlocked ||
    isSensitive ||
    (await overlapsAny([...profiles, ...inHome(SIGN_INS)])) ||
    (await overlapsAny(inHome(LINKED_SIGN_INS), async (path) => path));
  // Linux shows there with which variables this client was started, keys among them.
  const holdsSignIns = isPersonal || realPath.startsWith("/proc/") || (await overlapsAny(inHome(LINKED_SIGN_INS)));
  return { isBlocked, isSensitive, isPersonal, holdsSignIns };
}

/** What lies at a path, then the folders above it. */
type Ancestry = readonly (string | null)[];

function isWithin(place: Ancestry, [folder]: Ancestry): boolean {
  return !!folder && place.includes(folder);
}

/** The same folder can have several paths without links: macOS shows all homes below /System/Volumes/Data, too. */
function createIdentifier(): (path: string) => Promise<Ancestry> {
  // Most places have the same folders above them.
  const known = new Map<string, Promise<string | null>>();
  return (path) => {
    const paths = [path];
    for (let above = dirname(path); above !== paths.at(-1); above = dirname(above)) paths.push(above);
    for (const each of paths) if (!known.has(each)) known.set(each, identify(each));
    return Promise.all(paths.map((each) => known.get(each)!));
  };
}

/** null when there is nothing. */
function identify(path: string): Promise<string | null> {
  return stat(path, { bigint: true }).then(
    ({ dev, ino }) => `${dev}:${ino}`,
    () => null,
  );
}

/** As written when there is nothing. */
function resolveLinks(path: string): Promise<string> {
  return realpath(path).catch(() => path);
}
