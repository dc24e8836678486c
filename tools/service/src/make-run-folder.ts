import { mkdtemp, readdir } from "node:fs/promises";
import { join } from "node:path";
import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";
import { removeOwnFolder } from "@orvane/forgebay-core/own-folder";

/** Makes a folder for this process, and removes those of killed processes, which couldn't do it themselves. */
export async function makeRunFolder(parent: string, name: string): Promise<string> {
  for (const entry of await readdir(parent)) {
    const [, pid] = new RegExp(`^${name}-(\\d+)-`).exec(entry) ?? [];
    if (pid && !isProcessRunning(Number(pid))) await removeOwnFolder(join(parent, entry));
  }
  return mkdtemp(join(parent, `${name}-${process.pid}-`));
}
