import { setTimeout as sleep } from "node:timers/promises";
import type { SetupServices } from "@orvane/init-prep/plan/setup-plan";
import type { MachinePort } from "../model/model.ts";
import { hasEnded, type RunningCommand, runCommands } from "./run-commands.ts";

/** Output and ports arrive later all the same. */
const LONGEST_START_MS = 10_000;
const LOOK_MS = 500;

/** How a project's programs are doing. */
export interface ProjectRun {
  startedAt: number;
  apps: RunningCommand[];
  services: RunningCommand[];
  /** Why its databases don't run, if they should. */
  databaseFailure?: string;
}

/** Starts what the plan names. */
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
  /** Of the programs beside it. */
  otherPorts: readonly (number | null)[];
}): Promise<void> {
  for (let leftMs = LONGEST_START_MS; leftMs > 0; leftMs -= LOOK_MS) {
    if (apps.every(hasEnded)) return;
    if ((await findPorts()).some(({ port }) => !otherPorts.includes(port))) return;
    await sleep(LOOK_MS);
  }
}
