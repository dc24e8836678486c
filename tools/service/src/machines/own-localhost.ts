import { chmodSync, copyFileSync, existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";

/** Where the build puts the library. Only Linux has the loopback addresses that it needs. */
export const OWN_LOCALHOST_LIBRARY = join(import.meta.dirname, "../../build/own-localhost");

/**
 * Environment variables that give a machine's programs a localhost of their own, at `address` on this computer. Without
 * the library, only programs that read HOST listen there.
 */
export function preloadOwnLocalhost(address: string): NodeJS.ProcessEnv {
  const library = existsSync(OWN_LOCALHOST_LIBRARY) && shareLibrary();
  return library ? { LD_PRELOAD: library, MACHINE_ADDRESS: address } : { HOST: address };
}

/**
 * Copies the library to where the machines' user can read it, and returns the path. That user must not be able to
 * replace the copy: agents' programs load it, too, and may have more permissions.
 */
function shareLibrary(): string | null {
  const library = join(findOwnTemporaryFolder(), "own-localhost");
  // LD_PRELOAD splits paths at spaces and colons.
  if (/[\s:]/.test(library)) return null;
  const copy = `${library}.${process.pid}`;
  copyFileSync(OWN_LOCALHOST_LIBRARY, copy);
  chmodSync(copy, 0o755);
  // Replaced by a rename, as running programs still use the old copy.
  renameSync(copy, library);
  return library;
}
