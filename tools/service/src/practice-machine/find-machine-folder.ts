import { homedir } from "node:os";
import { join } from "node:path";
import { isOwnFolder, prepareOwnFolder } from "@orvane/forgebay-core/private-file";
import { NOBODY } from "./start-postgres.ts";

const isRoot = () => process.getuid?.() === 0;

/** The folder of a machine that outlives its service. */
export function findMachineFolder(instanceId: string): string {
  // Earlier machines lie here, and their files hold paths to it.
  const former = `/var/tmp/orvane-${instanceId}`;
  if (isOwnFolder(former, isRoot() ? NOBODY : undefined)) return former;
  // Projects have sockets deep in it, whose paths can't be long.
  return join(findMachinesFolder(), instanceId.slice(0, 13));
}

/**
 * Programs look for packages and settings in every folder above their own, so only this user may write there. Its name begins
 * with no dot: some web servers give out nothing below such a folder.
 */
export function findMachinesFolder(): string {
  return prepareOwnFolder(join(isRoot() ? "/var/lib" : homedir(), "orvane-machines"));
}
