/*
 * Runs a dump tool as a child process with limits on its time and output, and turns the way it
 * ended into a plain return or a specific error. `runTool` reduces the run to an outcome and the
 * error output; its caller maps these to errors and may run mysqldump again with other arguments.
 * An abort by the caller takes precedence over the outcome, even over success.
 */
import { isDirectory } from "@orvane/forgebay-core/copy-if-missing";
import { closeOutputsAfterEnd, startProgram, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import { classifyDatabaseDumpFailure } from "./classify-database-dump-failure.ts";
import {
  createDatabaseDumpExecutionError,
  createMissingDatabaseDumpToolError,
  createPostgresDumpVersionMismatchError,
  type DatabaseDumpToolOrigin,
} from "./database-dump-errors.ts";
import { findOtherMysqlArgs } from "./find-other-mysql-args.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";

/**
 * Applies to a single run: a retry with other arguments starts a new limit.
 */
export const DATABASE_DUMP_TIMEOUT_MS = 10 * 60_000;
/**
 * Counted for stdout and stderr separately, not for their sum.
 */
const MAX_OUTPUT_BYTES = 1024 * 1024;

export interface DumpRunOptions {
  cwd: string;
  env: NodeJS.ProcessEnv;
  /** If it aborts, the tool is stopped and the call fails with the signal's reason. */
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** Runs a dump tool, which writes its file by itself. Throws a `DatabaseError` if the tool is missing or fails. */
export async function executeDatabaseDumpCommand(
  command: string,
  args: readonly string[],
  {
    source = "system",
    toolName = command as DatabaseDumpToolName,
    ...options
  }: DumpRunOptions & { source?: DatabaseDumpToolOrigin; toolName?: DatabaseDumpToolName },
): Promise<void> {
  const { outcome, stderr } = await runTool(command, args, options);
  // Has to come before the outcome is read, or a tool stopped by the abort would be reported as
  // failed or timed out.
  options.signal?.throwIfAborted();
  if (outcome === "succeeded") return;
  if (outcome === "missing") throw createMissingDatabaseDumpToolError(toolName);
  if (outcome === "timed-out") throw createDatabaseDumpExecutionError(toolName, { timedOut: true });
  const otherArgs = toolName === "mysqldump" && findOtherMysqlArgs(args, stderr);
  // Each retry drops `--events` or adds an option that isn't among the arguments yet, so the
  // retries come to an end.
  if (otherArgs) return executeDatabaseDumpCommand(command, otherArgs, { source, toolName, ...options });
  const mismatch = toolName === "pg_dump" && createPostgresDumpVersionMismatchError(stderr, { source });
  if (mismatch) throw mismatch;
  // Only the kind derived from the output goes into the error, not the output itself.
  throw createDatabaseDumpExecutionError(toolName, { failureKind: classifyDatabaseDumpFailure({ stderr, toolName }) });
}

interface ToolEnd {
  outcome: "succeeded" | "missing" | "timed-out" | "failed";
  stderr: string;
}

async function runTool(
  command: string,
  args: readonly string[],
  { cwd, env, signal, timeoutMs = DATABASE_DUMP_TIMEOUT_MS }: DumpRunOptions,
): Promise<ToolEnd> {
  await takeStartTurn();
  // The signal may have aborted during the wait. A listener added afterwards would not be called,
  // so the tool would run on.
  signal?.throwIfAborted();
  let child: ReturnType<typeof startProgram>;
  try {
    child = startProgram(command, args, { cwd, env, ownGroup: true });
  } catch {
    // Drops the error: it may quote a password that can't be passed in a variable, such as one with a null byte.
    return { outcome: "failed", stderr: "" };
  }
  const seen = { startError: "", timedOut: false, wroteTooMuch: false };
  const errors: Buffer[] = [];
  const stop = () => stopProgram(child);
  for (const stream of [child.stdout, child.stderr]) {
    let size = 0;
    // Both outputs are read, though only stderr is kept, because a tool blocks once the pipe it
    // writes to is full.
    stream.on("data", (chunk: Buffer) => {
      if (stream === child.stderr) errors.push(chunk);
      size += chunk.length;
      if (size <= MAX_OUTPUT_BYTES) return;
      // Lets the code below tell this stop from a timeout.
      seen.wroteTooMuch = true;
      stop();
    });
  }
  closeOutputsAfterEnd(child);
  const endLimit = startTimeLimit(timeoutMs, () => {
    seen.timedOut = true;
    stop();
  });
  signal?.addEventListener("abort", stop);

  const closed = Promise.withResolvers<[exitCode: number | null, signal: NodeJS.Signals | null]>();
  child
    .on("error", ({ code }: NodeJS.ErrnoException) => {
      // Only notes the code. The wait ends with "close", which comes after the outputs have closed
      // too.
      seen.startError = code ?? "";
    })
    .on("close", (...end) => closed.resolve(end));
  const [exitCode, endSignal] = await closed.promise;
  endLimit();
  signal?.removeEventListener("abort", stop);

  // Joins the chunks before decoding, since one may end in the middle of a multi-byte character.
  const stderr = Buffer.concat(errors).toString("utf8");
  if (exitCode === 0) return { outcome: "succeeded", stderr };
  // A missing `cwd` gives the same error.
  if (seen.startError === "ENOENT" && (await isDirectory(cwd))) return { outcome: "missing", stderr };
  // An end by SIGTERM counts as a timeout even if the limit here didn't run out, unless too much
  // output was the cause; that is an ordinary failure.
  const timedOut = seen.timedOut || (endSignal === "SIGTERM" && !seen.wroteTooMuch);
  return { outcome: timedOut ? "timed-out" : "failed", stderr };
}
