import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

export interface KilledWriter {
  /** Writes files of more than `size` bytes into the folder, again and again. */
  script: string;
  folder: string;
  size: number;
  /** The test's own: the writer ends with it, whatever happens. */
  signal: AbortSignal;
}

/** Runs the script in a process of its own and kills it in the middle of a file. */
export async function killWhileWriting({ script, folder, size, signal }: KilledWriter): Promise<void> {
  using writer = spawn(process.execPath, ["--no-warnings", "--input-type=module", "--eval", script], {
    stdio: ["ignore", "ignore", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  const exited = once(writer, "exit");
  while (!hasPartOfFile(folder, size)) {
    if (await Promise.race([exited, sleep(1)])) throw new Error("The writer ended by itself.");
  }
  writer.kill("SIGKILL");
  await exited;
}

function hasPartOfFile(folder: string, size: number): boolean {
  return readdirSync(folder).some((name) => {
    const written = statSync(join(folder, name), { throwIfNoEntry: false })?.size ?? 0;
    return written > size / 100 && written < size;
  });
}
