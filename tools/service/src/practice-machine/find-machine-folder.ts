import { homedir } from "node:os";
import { join } from "node:path";
import { isForeignPlace, prepareOwnFolder } from "@orvane/forgebay-core/own-folder";
import { NOBODY } from "./start-postgres.ts";

const isRoot = () => process.getuid?.() === 0;

/** Gives a new machine's folder. Its name is short: projects have sockets deep in it, whose paths can't be long. */
export function findMachineFolder(instanceId: string): string {
  return join(findMachinesFolder(), instanceId.slice(0, 13));
}

/**
 * Programs look for packages and settings in every folder above their own, so only this user may write there. The
 * folder's name doesn't begin with a dot: some web servers serve nothing below such a folder.
 */
export function findMachinesFolder(): string {
  return prepareOwnFolder(join(isRoot() ? "/var/lib" : homedir(), "orvane-machines"));
}

/** Whether a machine is another user's. */
export function isForeignMachine(folder: string): boolean {
  return isForeignPlace(folder, isRoot() ? NOBODY : undefined);
}
