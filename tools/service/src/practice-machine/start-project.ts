import { setTimeout as sleep } from "node:timers/promises";
import type { SetupServices } from "@orvane/init-prep/plan/setup-plan";
import type { MachinePort } from "../model/model.ts";
import { hasEnded, type RunningCommand, runCommands } from "./run-commands.ts";

/** After this time, the machine counts as ready even if the app doesn't listen yet. Later ports are still reported. */
const LONGEST_START_MS = 10_000;
const LOOK_MS = 500;

/** How a project's programs are doing. */
export interface ProjectRun {
  startedAt: number;
  apps: RunningCommand[];
  services: RunningCommand[];
  /** Why the project's databases couldn't be started; missing if nothing failed. */
  databaseFailure?: string;
}

/** Starts the apps and services that the plan names. */
export function startProject(
  { appEntrypoints, backgroundServices }: SetupServices,
  place: { cwd: string; env: NodeJS.ProcessEnv },
): ProjectRun {
  const startedAt = Date.now();
  return { startedAt, services: runCommands(backgroundServices, place), apps: runCommands(appEntrypoints, place) };
}

/** Waits until the app listens, has ended or takes long. */
export async function waitForApp({
  apps,
  findPorts,
  otherPorts,
}: Pick<ProjectRun, "apps"> & {
  findPorts(): Promise<MachinePort[]>;
  /** Ports of databases and background services. They don't show that the app listens. */
  otherPorts: readonly (number | null)[];
}): Promise<void> {
  for (let leftMs = LONGEST_START_MS; leftMs > 0; leftMs -= LOOK_MS) {
    if (apps.every(hasEnded)) return;
    if ((await findPorts()).some(({ port }) => !otherPorts.includes(port))) return;
    await sleep(LOOK_MS);
  }
}
