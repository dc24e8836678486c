import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { Client } from "../../../apps/desktop/e2e/support/start-client.ts";
import { findMarkedProcesses, type MarkedProcess } from "../../shell/src/driver/marked-processes.ts";
import { measureData } from "./measure-data.ts";
import { measurePage } from "./measure-page.ts";

/** The client's resources at one moment, by name: counts, and sizes in bytes. */
export type Stock = Record<string, number>;

const SOCKET_STATES = { "01": "connections", "0A": "listening ports" };

/** Counts what the client, all programs that it has started, and its pages hold. Linux only. */
export async function takeStock(client: Client): Promise<Stock> {
  const { controls, home } = client;
  const { app, pages, windows } = await controls.state();
  const stock: Stock = {
    "main: heap": await measureData(client),
    "main: resident": readKilobytes(app.pid, "status", "VmRSS") * 1024,
    ...{ pages: pages.length, windows: windows.length },
  };
  const add = (name: string, amount = 1) => {
    stock[name] = (stock[name] ?? 0) + amount;
  };
  for (const resource of await controls.resources()) add(`main: ${resource}`);

  const sockets = readSockets(app.pid);
  for (const { command, pid } of findPrograms(home, app.pid)) {
    const program = nameProgram(command);
    add("processes");
    add(`processes: ${program}`);
    // Memory that several processes share counts only once. Program files are left out: a process's share of them
    // falls while other clients run.
    for (const kind of program.startsWith("Chromium") ? ["Pss_Anon", "Pss_Shmem"] : []) {
      add(`${program}: memory`, readKilobytes(pid, "smaps_rollup", kind) * 1024);
    }
    const isMain = pid === app.pid;
    for (const target of listOpenFiles(pid)) {
      add(isMain ? "main: open files" : "others: open files");
      const state = sockets.get(target);
      if (state) add(isMain ? `main: ${state}` : `others: ${state}`);
    }
  }
  for (const [name, amount] of Object.entries(
    await measurePage(String(await controls.inspectorUrl(windows[0]!.page))),
  )) {
    stock[`workbench: ${name}`] = amount;
  }
  for (const path of listFiles(home)) add(`files: ${path.split("/").slice(0, 2).join("/")}`);
  return stock;
}

/** Chromium's own files, and those that the Codex CLI keeps while it runs or for each thread. */
const FOREIGN_FILES =
  /\/(Chromium|tui-thread-reference-capabilities|codex\/(auth|proxy)\/\.?tmp)\/|\.sqlite-(shm|wal)$/;

/** All that the client itself has in the home folder. */
export function listFiles(home: string): string[] {
  const entries = readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  return entries
    .map(({ name, parentPath }) => join(parentPath, name).slice(home.length + 1))
    .filter((path) => !FOREIGN_FILES.test(path));
}

/**
 * The client and all programs that it has started, also those whose parents have ended. Chromium's page processes hide
 * their environment, so they are found by their parents.
 */
function findPrograms(home: string, main: number): MarkedProcess[] {
  const programs = findMarkedProcesses("");
  const pids = new Set([main, ...findMarkedProcesses(home).map(({ pid }) => pid)]);
  // Repeats until no more are found: process ids wrap around, so a child may be listed before its parent.
  for (let size = 0; size < pids.size; ) {
    size = pids.size;
    for (const { parent, pid } of programs) if (pids.has(parent)) pids.add(pid);
  }
  return programs.filter(({ pid }) => pids.has(pid));
}

function nameProgram(command: string): string {
  if (/\bchrom/.test(command)) return `Chromium ${/--type=(\S+)/.exec(command)?.[1] ?? "browser"}`;
  return command.split(" ").slice(0, 2).join(" ").replaceAll(/\S*\//g, "");
}

function readKilobytes(pid: number, file: string, field: string): number {
  try {
    return Number(new RegExp(`^${field}:\\s+(\\d+)`, "m").exec(readFileSync(`/proc/${pid}/${file}`, "utf8"))?.[1] ?? 0);
  } catch {
    // The process has ended in the meantime.
    return 0;
  }
}

function listOpenFiles(pid: number): string[] {
  const folder = `/proc/${pid}/fd`;
  try {
    return readdirSync(folder).flatMap((name) => {
      try {
        return [readlinkSync(`${folder}/${name}`)];
      } catch {
        return [];
      }
    });
  } catch {
    return [];
  }
}

/** The states of the computer's TCP sockets. The keys are the names that sockets have in /proc/PID/fd. */
function readSockets(pid: number): Map<string, string> {
  const lines = ["tcp", "tcp6"].flatMap((file) =>
    readFileSync(`/proc/${pid}/net/${file}`, "utf8").split("\n").slice(1),
  );
  return new Map(
    lines.flatMap((line) => {
      const [, , , state, , , , , , inode] = line.trim().split(/\s+/);
      const name = SOCKET_STATES[state as keyof typeof SOCKET_STATES];
      return name ? [[`socket:[${inode}]`, name] as const] : [];
    }),
  );
}
