import { homedir } from "node:os";
import { join } from "node:path";
import { judgeLocation } from "@orvane/forgebay-core/protected-locations";
import { resolveForgebayDir } from "@orvane/forgebay-core/state-directory";
import { isSameFolder } from "./is-same-folder.ts";

/** Where the person and this client keep what is theirs alone. */
export interface PersonalPlaces {
  homeDir?: string;
  /** The client's own folder. */
  userDataPath?: string;
}

/** Gives a test for the names in a folder, and for "." as its own: whether keys, passwords or sessions may lie there. */
export async function createPersonalNameTest(
  folder: string,
  places: PersonalPlaces,
): Promise<(name: string) => Promise<boolean>> {
  // Then nothing in it is, either.
  if (!(await isPersonalFolder(folder, places))) return async () => false;
  const isHome = await isSameFolder(folder, places.homeDir ?? homedir());
  // Every program has a hidden place of its own there, and no list knows them all.
  return async (name) => (isHome && /^\../.test(name)) || isPersonalFolder(join(folder, name), places);
}

/**
 * Whether keys, passwords or sessions lie at a place to which a link leads, or that a text names. Others may have written
 * that, so all dotfiles around a sign-in count.
 */
export async function holdsSignIns(path: string, homeDir = homedir()): Promise<boolean> {
  return (await judgeLocation(path, { home: homeDir, userDataPath: resolveForgebayDir(homeDir) })).holdsSignIns;
}

/** Whether keys, passwords or sessions lie in a folder, or it lies among them. */
async function isPersonalFolder(
  folder: string,
  { homeDir = homedir(), userDataPath = resolveForgebayDir(homeDir) }: PersonalPlaces,
): Promise<boolean> {
  return (await judgeLocation(folder, { home: homeDir, userDataPath })).isPersonal;
}
