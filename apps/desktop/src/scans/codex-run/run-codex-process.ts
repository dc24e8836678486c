import { once } from "node:events";
import type { FileHandle } from "node:fs/promises";
import type { Readable } from "node:stream";
import {
  endProgram,
  signalProgram,
  startProgram,
  stopProgram,
  takeStartTurn,
} from "@orvane/forgebay-core/start-program";
import type { ManagedCodexCommand } from "../../managed-codex/build-managed-codex-command.ts";
import type { OutputReader } from "./create-output-reader.ts";

/**
 * How long the CLI may take to exit after SIGTERM, and how long the processes that it leaves behind may then keep its
 * outputs open.
 */
export const CODEX_EXEC_FORCE_KILL_GRACE_MS = 5_000;

interface OutputTarget {
  log: Pick<FileHandle, "appendFile">;
  reader: OutputReader;
}

/**
 * Runs the CLI until it exits or the signal aborts. Returns its exit code, and kills what is left of its process group.
 */
export async function runCodexProcess(
  { command, args, env }: ManagedCodexCommand,
  {
    cwd,
    onStop,
    outputs,
    signal,
  }: { cwd: string; onStop(): void; outputs: Record<"stderr" | "stdout", OutputTarget>; signal?: AbortSignal | null },
): Promise<number | null> {
  await takeStartTurn();
  const child = startProgram(command, args, { cwd, env, ownGroup: true });
  child.once("exit", () => {
    signalProgram(child, "SIGKILL");
    // Limits the wait for the outputs: processes that have left the group may still hold them open.
    end();
  });
  signal?.addEventListener("abort", stop, { once: true });
  try {
    const closed = once(child, "close");
    if (signal?.aborted) stop();
    const [[exitCode]] = await Promise.all([
      closed,
      record(child.stdout, outputs.stdout),
      record(child.stderr, outputs.stderr),
    ]);
    return exitCode;
  } finally {
    signal?.removeEventListener("abort", stop);
    stopProgram(child);
  }

  function stop(): void {
    onStop();
    end();
  }

  function end(): void {
    void endProgram(child, CODEX_EXEC_FORCE_KILL_GRACE_MS);
  }
}

/** Reads no faster than the log is written, so that nothing piles up here. */
async function record(output: Readable, { log, reader }: OutputTarget): Promise<void> {
  try {
    for await (const chunk of output) {
      // Ignores a failure to write the log: the scan goes on, even on a full disk.
      await log.appendFile(chunk).catch(() => {});
      reader.read(chunk);
    }
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ERR_STREAM_PREMATURE_CLOSE") throw error;
  }
  reader.finish();
}
