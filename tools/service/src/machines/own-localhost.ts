import { constants, copyFileSync, existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";

/** Where the build puts the library. Only Linux has addresses for it. */
export const OWN_LOCALHOST_LIBRARY = join(import.meta.dirname, "../../build/own-localhost");

/**
 * The variables with which a machine's programs have a localhost of their own, which is `address` on this computer. Without
 * the library, those that ask for a host listen there.
 */
export function preloadOwnLocalhost({ address, folder }: { address: string; folder: string }): NodeJS.ProcessEnv {
  if (!existsSync(OWN_LOCALHOST_LIBRARY)) return { HOST: address };
  // The machine's user may not be allowed to read this folder, and the variable takes no blanks.
  const library = join(folder, ".own-localhost");
  rmSync(`${library}.new`, { force: true });
  // What runs on the machine could have a link lie there that leads out of it.
  copyFileSync(OWN_LOCALHOST_LIBRARY, `${library}.new`, constants.COPYFILE_EXCL);
  // Programs that run have the one from before in use.
  renameSync(`${library}.new`, library);
  return { LD_PRELOAD: library, MACHINE_ADDRESS: address };
}
