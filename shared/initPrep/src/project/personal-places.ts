import { homedir } from "node:os";
import { join } from "node:path";
import { judgeLocation } from "@orvane/forgebay-core/protected-locations";
import { resolveForgebayDir } from "@orvane/forgebay-core/state-directory";
import { isSameFolder } from "./is-same-folder.ts";

/** Where the person and this client keep their private files. */
export interface PersonalPlaces {
  homeDir?: string;
  /** The client's own folder. */
  userDataPath?: string;
}

/**
 * Returns a function that tells whether an entry of the folder may hold keys, passwords or sessions. The name "."
 * stands for the folder itself.
 */
export async function createPersonalNameTest(
  folder: string,
  places: PersonalPlaces,
): Promise<(name: string) => Promise<boolean>> {
  // If the folder isn't personal, nothing in it is.
  if (!(await isPersonalFolder(folder, places))) return async () => false;
  const isHome = await isSameFolder(folder, places.homeDir ?? homedir());
  // In the home folder, any program may keep sessions in a hidden folder of its own, and no list knows them all.
  return async (name) => (isHome && /^\../.test(name)) || isPersonalFolder(join(folder, name), places);
}

/**
 * Whether keys, passwords or sessions lie at a path that a symlink or a file names. Somebody else may have written that
 * path, so this is stricter than `isPersonalFolder`: if a credentials file in the home folder is a symlink into a
 * folder of dotfiles, the answer is yes for that folder, too.
 */
export async function holdsSignIns(path: string, homeDir = homedir()): Promise<boolean> {
  return (await judgeLocation(path, { home: homeDir, userDataPath: resolveForgebayDir(homeDir) })).holdsSignIns;
}

/** Whether a folder contains keys, passwords or sessions, or lies in a folder of such files. */
async function isPersonalFolder(
  folder: string,
  { homeDir = homedir(), userDataPath = resolveForgebayDir(homeDir) }: PersonalPlaces,
): Promise<boolean> {
  return (await judgeLocation(folder, { home: homeDir, userDataPath })).isPersonal;
}
