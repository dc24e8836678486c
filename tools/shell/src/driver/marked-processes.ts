import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

export interface MarkedProcess {
  pid: number;
  parent: number;
  command: string;
}

/** The processes that were started with this text in their environment, wherever their parents went. Linux only. */
export function findMarkedProcesses(mark: string): MarkedProcess[] {
  if (process.platform !== "linux") return [];
  return readdirSync("/proc").flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      if (!readFileSync(`/proc/${name}/environ`, "utf8").includes(mark)) return [];
      const [state, parent] = readFileSync(`/proc/${name}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      const command = readFileSync(`/proc/${name}/cmdline`, "utf8").replaceAll("\0", " ").trim();
      return state === "Z" ? [] : [{ pid: Number(name), parent: Number(parent), command }];
    } catch {
      // Gone in the meantime, or someone else's.
      return [];
    }
  });
}

/** Asks the outermost of them to end, then makes them all. */
export async function endMarkedProcesses(mark: string, patienceMs: number): Promise<void> {
  const found = findMarkedProcesses(mark);
  const pids = new Set(found.map(({ pid }) => pid));
  for (const { pid, parent } of found) if (!pids.has(parent)) kill(pid, "SIGTERM");
  if (await areGone(mark, patienceMs)) return;
  for (const { pid } of findMarkedProcesses(mark)) kill(pid, "SIGKILL");
  await areGone(mark, patienceMs);
}

export async function areGone(mark: string, patienceMs: number): Promise<boolean> {
  const deadline = Date.now() + patienceMs;
  while (findMarkedProcesses(mark).length) {
    if (Date.now() > deadline) return false;
    await sleep(50);
  }
  return true;
}

function kill(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // It ended by itself.
  }
}
