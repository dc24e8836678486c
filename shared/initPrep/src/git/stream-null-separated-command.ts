import { createReadStream, readFileSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { StringDecoder } from "node:string_decoder";
import { type StartProgramOptions, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import { CommandError } from "./run-command.ts";
import { runInGitShell } from "./run-in-git-shell.ts";
import { prepareCommand, startCommand } from "./start-command.ts";

export const MAX_STREAM_COMMAND_STDERR_BYTES = 64 * 1024;
const MAX_SHORT_OUTPUT_BYTES = 64 * 1024;
/** Reading many changed files takes minutes; a named pipe in a repository holds git up for ever. */
const LONGEST_SILENCE_MS = 5 * 60_000;

/** A returned promise is awaited before the next entry comes. */
export type OnEntry = (entry: string) => Promise<void> | void;

/** Calls `onEntry` for each non-empty entry of a program's NUL-separated output. A slow `onEntry` slows the program. */
export async function streamNullSeparatedCommand(
  command: string,
  args: readonly string[],
  { onEntry, ...options }: StartProgramOptions & { onEntry: OnEntry },
): Promise<void> {
  const entries = createEntryReader(onEntry);
  if (command === "git" && (await streamFromGitShell(args, options, entries))) return;
  await takeStartTurn();
  const child = startCommand(command, args, options);
  const ended = Promise.withResolvers<number | null>();
  child.on("error", ended.reject).on("close", ended.resolve);
  // Prevents an unhandled rejection: the promise is awaited only once the output has ended.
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
    for await (const chunk of child.stdout) {
      // The time that the caller takes for the entries doesn't count.
      endSilence();
      await entries.read(chunk);
      endSilence = startWaiting();
    }
    await entries.end();
    const exitCode = await ended.promise;
    if (exitCode !== 0) throw new CommandError(command, exitCode, errors);
  } finally {
    endSilence();
    stopProgram(child);
    throwIfStopped();
  }
}

/** False if git has to be started in the usual way. */
async function streamFromGitShell(
  args: readonly string[],
  options: StartProgramOptions,
  entries: EntryReader,
): Promise<boolean> {
  const [allArgs, allOptions] = prepareCommand("git", args, options);
  const limit = { countsSilence: true, timeoutMs: LONGEST_SILENCE_MS };
  const run = await runInGitShell(allArgs, { ...allOptions, ...limit }, async ({ errorPath, exitCode, outputPath }) => {
    // Opening a stream takes longer than reading most listings.
    const isShort = statSync(outputPath).size <= MAX_SHORT_OUTPUT_BYTES;
    for await (const chunk of isShort ? [readFileSync(outputPath)] : createReadStream(outputPath))
      await entries.read(chunk);
    await entries.end();
    throwIfStopped();
    if (exitCode !== 0) throw new CommandError("git", exitCode, await readFile(errorPath, "utf8"));
    return true;
  });
  return run ?? false;
}

interface EntryReader {
  read(chunk: Buffer): Promise<void>;
  end(): Promise<void>;
}

function createEntryReader(onEntry: OnEntry): EntryReader {
  const decoder = new StringDecoder("utf8");
  let pending = "";
  return {
    async read(chunk) {
      const entries = decoder.write(chunk).split("\0");
      entries[0] = pending + entries[0];
      pending = entries.pop() ?? "";
      for (const entry of entries) {
        // Awaiting every call would double the time of a long listing.
        const handled = entry && onEntry(entry);
        if (handled) await handled;
      }
    },
    async end() {
      pending += decoder.end();
      if (pending) await onEntry(pending);
    },
  };
}
