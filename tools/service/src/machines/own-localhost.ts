import { chmodSync, copyFileSync, existsSync, lstatSync, mkdirSync, renameSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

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
 * Gives a copy: the machines' user may not be allowed to read this folder, and the variable takes no blanks. That user can't
 * replace the copy either, which agents' programs may load with more rights.
 */
function shareLibrary(): string | null {
  const uid = process.getuid!();
  const folder = join(tmpdir(), `own-localhost-${uid}`);
  mkdirSync(folder, { recursive: true });
  // Anybody could have made it.
  if (lstatSync(folder).uid !== uid) return null;
  const library = join(folder, "library");
  const copy = `${library}.${process.pid}`;
  copyFileSync(OWN_LOCALHOST_LIBRARY, copy);
  for (const path of [folder, copy]) chmodSync(path, 0o755);
  // Programs that run have the one from before in use.
  renameSync(copy, library);
  return library;
}
