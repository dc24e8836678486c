import { spawn } from "node:child_process";
import { once } from "node:events";

export interface KilledWriter {
  /** Writes files of more than `size` bytes into the folder, again and again. */
  script: string;
  folder: string;
  /** More than a megabyte: smaller files are written in one step. */
  size: number;
  /** The test's signal, which ends the writer whatever happens. */
  signal: AbortSignal;
  /** Runs while the writer writes. The writer is killed only after this is done. */
  meanwhile?(): Promise<void>;
}

/** Runs the script in a process of its own and kills it in the middle of a file. */
export async function killWhileWriting({ script, folder, size, signal, meanwhile }: KilledWriter): Promise<void> {
  // The writer checks the sizes itself, between the steps of a write: another process could miss that moment for
  // minutes.
  const end = `
    const { readdirSync, statSync } = process.getBuiltinModule("node:fs");
    process.stdin.once("end", function look() {
      for (const name of readdirSync(${JSON.stringify(folder)})) {
        const written = statSync(${JSON.stringify(`${folder}/`)} + name, { throwIfNoEntry: false })?.size ?? 0;
        if (written > ${size / 100} && written < ${size}) process.kill(process.pid, "SIGKILL");
      }
      setImmediate(look);
    }).resume();`;
  using writer = spawn(process.execPath, ["--no-warnings", "--input-type=module", "--eval", end + script], {
    stdio: ["pipe", "ignore", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  const exited = once(writer, "exit");
  await meanwhile?.();
  writer.stdin.end();
  const [, killedBy] = await exited;
  if (killedBy !== "SIGKILL") throw new Error("The writer ended by itself.");
}
