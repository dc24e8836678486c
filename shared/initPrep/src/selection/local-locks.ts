import { join } from "node:path";
import { formatDesktopInitLockHolder } from "@orvane/forgebay-core/init-contract/lock-holder";
import {
  type DesktopInitProject,
  resolveDesktopInitLocalLockPath,
  resolveDesktopInitProjectDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { isProcessId, type ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { readJsonRecord } from "@orvane/forgebay-core/read-json-record";
import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import { isLockHolderRunning } from "./is-lock-holder-running.ts";

export interface LocalLockRecord {
  /** Describes the program that has the lock, as people see it. */
  holder: string;
  path: string;
  pid: number;
  startedAt: string | null;
  /** "live" while the process that took it still runs. */
  status: "live" | "stale";
  surface: "cli" | "desktop";
}

export interface LocalLocks {
  records: LocalLockRecord[];
  status: "live" | "none" | "stale";
}

/** Reads a project's init locks. Their holder can be this client, another client or the command-line tool. */
export async function readLocalLocks(
  project: DesktopInitProject,
  processProbe: ProcessProbe = process,
): Promise<LocalLocks> {
  const found = await Promise.all([
    readLock(resolveDesktopInitLocalLockPath(project), readDesktopLock),
    readLock(join(resolveDesktopInitProjectDir(project), "init.lock.json"), readCliLock),
  ]);
  const records = found.flatMap((lock) => lock ?? []);
  const isLive = records.some(({ status }) => status === "live");
  return { records, status: isLive ? "live" : records.length > 0 ? "stale" : "none" };

  async function readLock(
    path: string,
    read: (file: Readonly<JsonRecord>) => Lock | null,
  ): Promise<LocalLockRecord | null> {
    const file = await readJsonRecord(path);
    const lock = file && read(file);
    return lock && { ...lock, path, status: (await isLockHolderRunning(file, processProbe)) ? "live" : "stale" };
  }
}

type Lock = Omit<LocalLockRecord, "path" | "status">;

function readDesktopLock(lock: Readonly<JsonRecord>): Lock | null {
  if (!isProcessId(lock.pid)) return null;
  const { pid } = lock;
  const surface = lock.surface === "desktop" ? "desktop" : "cli";
  const cwd = readText(lock.cwd) || "(unknown)";
  return {
    holder: formatDesktopInitLockHolder({ surface, action: readText(lock.action), cwd, pid }),
    pid,
    startedAt: readText(lock.startedAt) || readText(lock.createdAt) || null,
    surface,
  };
}

function readCliLock({ args, pid, ...lock }: Readonly<JsonRecord>): Lock | null {
  const [cwd, startedAt] = [readText(lock.cwd), readText(lock.createdAt)];
  if (!isProcessId(pid) || !cwd || !startedAt) return null;
  const words = Array.isArray(args) ? args.filter((word) => typeof word === "string") : [];
  const command = words.join(" ").trim() || "init";
  return { holder: `fgb ${command} in ${cwd} (pid ${pid})`, pid, startedAt, surface: "cli" };
}
