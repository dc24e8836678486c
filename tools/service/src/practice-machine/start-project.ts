import { setTimeout as sleep } from "node:timers/promises";
import type { SetupServices } from "@orvane/init-prep/plan/setup-plan";
import type { MachinePort } from "../model/model.ts";
import { type RunningCommand, runCommands } from "./run-commands.ts";

const LONGEST_START_MS = 60_000;
const LOOK_MS = 500;

/** Starts what the plan names, and waits until the app listens, has ended or takes too long. Tells how all of it is doing. */
export async function startProject({
  databasePort,
  findPorts,
  services: { appEntrypoints, backgroundServices },
  ...place
}: {
  cwd: string;
  databasePort: string | undefined;
  env: NodeJS.ProcessEnv;
  findPorts(): Promise<MachinePort[]>;
  services: SetupServices;
}): Promise<RunningCommand[]> {
  const services = runCommands(backgroundServices, place);
  const apps = runCommands(appEntrypoints, place);
  const otherPorts = [Number(databasePort), ...backgroundServices.map(({ httpPort }) => httpPort)];
  for (let leftMs = LONGEST_START_MS; leftMs > 0; leftMs -= LOOK_MS) {
    if (apps.every(({ exitCode }) => exitCode !== null)) break;
    if ((await findPorts()).some(({ port }) => !otherPorts.includes(port))) break;
    await sleep(LOOK_MS);
  }
  return [...services, ...apps];
}
