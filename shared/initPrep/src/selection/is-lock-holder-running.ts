import { readFile, readlink } from "node:fs/promises";
import { uptime } from "node:os";
import { basename } from "node:path";
import { isProcessRunning, type ProcessProbe } from "@orvane/forgebay-core/is-process-running";
import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import { runCommand } from "../git/run-command.ts";

const PS_TIMEOUT_MS = 5_000;

/**
 * Whether the program that took a project's lock may still run. After a power cut the lock file remains, and its
 * process id may now belong to another program.
 */
export async function isLockHolderRunning(
  { pid, processIdentity, startedAt }: Readonly<JsonRecord>,
  processProbe?: ProcessProbe,
): Promise<boolean> {
  if (!isProcessRunning(pid, processProbe)) return false;
  const holder = basename(readText(processIdentity));
  const isOlderThanStart = Date.parse(readText(startedAt)) < Date.now() - uptime() * 1000;
  if (!holder || !isOlderThanStart) return true;
  const program = await readProgram(pid as number).catch(() => null);
  // Compares only the names: an AppImage runs from another folder at each start.
  return program === null || basename(program) === holder;
}

async function readProgram(pid: number): Promise<string> {
  if (process.platform !== "linux") {
    const { stdout } = await runCommand("ps", ["-o", "comm=", "-p", String(pid)], { timeoutMs: PS_TIMEOUT_MS });
    return stdout.trim();
  }
  try {
    // Linux appends " (deleted)" if the executable is gone, as after an update.
    return (await readlink(`/proc/${pid}/exe`)).replace(/ \(deleted\)$/, "");
  } catch {
    // Reads the command line instead: the link of another user's process can't be read.
    return (await readFile(`/proc/${pid}/cmdline`, "utf8")).split("\0")[0]!;
  }
}
