import { chmodSync, copyFileSync, existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";

/** Where the build puts the library. Only Linux has addresses for it. */
export const OWN_LOCALHOST_LIBRARY = join(import.meta.dirname, "../../build/own-localhost");

/**
 * The variables with which a machine's programs have a localhost of their own, which is `address` on this computer. Without
 * the library, those that ask for a host listen there.
 */
export function preloadOwnLocalhost(address: string): NodeJS.ProcessEnv {
  const library = existsSync(OWN_LOCALHOST_LIBRARY) && shareLibrary();
  return library ? { LD_PRELOAD: library, MACHINE_ADDRESS: address } : { HOST: address };
}

/**
 * Gives a copy: the machines' user may not be allowed to read this folder. That user can't replace the copy either, which
 * agents' programs may load with more rights.
 */
function shareLibrary(): string | null {
  const library = join(findOwnTemporaryFolder(), "own-localhost");
  // The variable would take it for several.
  if (/[\s:]/.test(library)) return null;
  const copy = `${library}.${process.pid}`;
  copyFileSync(OWN_LOCALHOST_LIBRARY, copy);
  chmodSync(copy, 0o755);
  // Programs that run have the one from before in use.
  renameSync(copy, library);
  return library;
}
