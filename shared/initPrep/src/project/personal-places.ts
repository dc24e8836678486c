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

/** Gives a test for the names in a folder: whether keys, passwords or sessions may lie there. */
export async function createPersonalNameTest(
  folder: string,
  { homeDir = homedir(), userDataPath = resolveForgebayDir(homeDir) }: PersonalPlaces,
): Promise<(name: string) => Promise<boolean>> {
  const isProtected = async (path: string) => {
    const { isBlocked, isSensitive } = await judgeLocation(path, { home: homeDir, userDataPath });
    return isBlocked || isSensitive;
  };
  // Then nothing in it is, either.
  if (!(await isProtected(folder))) return async () => false;
  const isHome = await isSameFolder(folder, homeDir);
  // Every program has a hidden place of its own there, and no list knows them all.
  return async (name) => (isHome && name.startsWith(".")) || isProtected(join(folder, name));
}
