import { spawnSync } from "node:child_process";
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";

export interface MarkedProcess {
  pid: number;
  parent: number;
  command: string;
}

/** The processes that were started with this text in their environment, also those whose parents have ended. */
export function findMarkedProcesses(mark: string): MarkedProcess[] {
  if (process.platform === "darwin") return findOnMac(mark);
  if (process.platform !== "linux") return [];
  return readdirSync("/proc").flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      if (!readFileSync(`/proc/${name}/environ`, "utf8").includes(mark)) return [];
      const [state, parent] = readFileSync(`/proc/${name}/stat`, "utf8").split(") ").at(-1)!.split(" ");
      const command = readFileSync(`/proc/${name}/cmdline`, "utf8").replaceAll("\0", " ").trim();
      return state === "Z" ? [] : [{ pid: Number(name), parent: Number(parent), command }];
    } catch {
      // The process has ended in the meantime, or is another user's.
      return [];
    }
  });
}

/** Sends SIGTERM to the topmost of the marked processes, and later SIGKILL to all that are left. */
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

/** On macOS, `ps` prints the environment after the command, separated by blanks. */
function findOnMac(mark: string): MarkedProcess[] {
  const options = ["-axEww", "-o", "pid=,ppid=,command="];
  // With an inherited mark in its environment, `ps` would find itself.
  const { stdout } = spawnSync("/bin/ps", options, { encoding: "utf8", env: {}, maxBuffer: 100_000_000 });
  return [...stdout.matchAll(/^ *(\d+) +(\d+) (.*)$/gm)].flatMap(([, pid, parent, command]) =>
    `${command} `.includes(mark.replaceAll("\0", " "))
      ? [{ pid: Number(pid), parent: Number(parent), command: command! }]
      : [],
  );
}

function kill(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch {
    // The process ended by itself.
  }
}
