import { StringDecoder } from "node:string_decoder";
import { type StartProgramOptions, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import { CommandError } from "./run-command.ts";
import { startCommand } from "./start-command.ts";

export const MAX_STREAM_COMMAND_STDERR_BYTES = 64 * 1024;
/** Reading many changed files takes minutes; a named pipe in a repository holds git up for ever. */
const LONGEST_SILENCE_MS = 5 * 60_000;

/** A returned promise is awaited before the next entry comes. */
export type OnEntry = (entry: string) => Promise<void> | void;

/** Gives a program's NUL-separated output entry by entry; empty ones are left out. A slow `onEntry` slows the program. */
export async function streamNullSeparatedCommand(
  command: string,
  args: readonly string[],
  { onEntry, ...options }: StartProgramOptions & { onEntry: OnEntry },
): Promise<void> {
  await takeStartTurn();
  const child = startCommand(command, args, options);
  const ended = Promise.withResolvers<number | null>();
  child.on("error", ended.reject).on("close", ended.resolve);
  // Looked at only once the output has ended.
  ended.promise.catch(() => {});
  let errors = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-MAX_STREAM_COMMAND_STDERR_BYTES);
  });

  const startWaiting = () =>
    startTimeLimit(LONGEST_SILENCE_MS, () => {
      child.stdout.destroy(new Error(`${command} timed out.`));
      stopProgram(child);
    });
  let endSilence = startWaiting();
  try {
    const decoder = new StringDecoder("utf8");
    let pending = "";
    for await (const chunk of child.stdout) {
      // The time that the entries take is the caller's.
      endSilence();
      const entries = decoder.write(chunk).split("\0");
      entries[0] = pending + entries[0];
      pending = entries.pop() ?? "";
      for (const entry of entries) {
        // Awaiting every call would double the time of a long listing.
        const handled = entry && onEntry(entry);
        if (handled) await handled;
      }
      endSilence = startWaiting();
    }
    pending += decoder.end();
    if (pending) await onEntry(pending);
    const exitCode = await ended.promise;
    if (exitCode !== 0) throw new CommandError(command, exitCode, errors);
  } finally {
    endSilence();
    stopProgram(child);
    throwIfStopped();
  }
}
