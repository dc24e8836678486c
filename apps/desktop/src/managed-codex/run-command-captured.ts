import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { endProgram, startProgram } from "@orvane/forgebay-core/start-program";
import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import {
  createDesktopAgentAuthCanceledError,
  throwIfDesktopAgentAuthCanceled,
} from "../sign-in/desktop-agent-auth-cancellation.ts";

export const FGB_TIMEOUT_MS = 30_000;
/** The limit for each output, in characters. The chunk that reaches it is kept whole. */
export const COMMAND_MAX_BUFFER_BYTES = 1024 * 1024;

export interface CapturedCommandResult {
  /** The exit code; null if a signal ended the program, or its time ran out. */
  code: number | null;
  stdout: string;
  stderr: string;
}

/** Gets each chunk and returns what to keep of it. */
type ChunkFilter = (chunk: Buffer) => Buffer | string | null | undefined;

export interface RunCommandCapturedOptions {
  env?: NodeJS.ProcessEnv;
  /** Called when the time has run out. Returns how much longer the program may take. */
  findMoreTimeMs?: () => number;
  onStderrChunk?: ChunkFilter;
  onStdoutChunk?: ChunkFilter;
  signal?: AbortSignal | null;
  stdinText?: string;
  timeoutMs?: number;
}

/**
 * Runs a program and returns its output. Fails if the program can't be started, a filter fails or the signal fires.
 * After a failure or the time limit, the program's whole process group is ended.
 */
export async function runCommandCaptured(
  command: string,
  args: readonly string[],
  {
    env,
    findMoreTimeMs = () => 0,
    onStderrChunk,
    onStdoutChunk,
    signal,
    stdinText,
    timeoutMs = FGB_TIMEOUT_MS,
  }: RunCommandCapturedOptions = {},
): Promise<CapturedCommandResult> {
  throwIfDesktopAgentAuthCanceled(signal);
  const child = startProgram(command, args, { env, input: stdinText, ownGroup: true });
  const { promise: closed, resolve, reject } = Promise.withResolvers<number | null>();
  child.once("error", reject).once("close", resolve);

  /** Why the program was ended early: an error, or null for the time limit. */
  let reason: { error: unknown } | null | undefined;
  const readStdout = capture(child.stdout, onStdoutChunk, fail);
  const readStderr = capture(child.stderr, onStderrChunk, fail);
  let endLimit = startTimeLimit(timeoutMs, () => {
    endLimit = startTimeLimit(findMoreTimeMs(), () => terminate(null));
  });
  const cancel = () => fail(createDesktopAgentAuthCanceledError());
  signal?.addEventListener("abort", cancel, { once: true });

  try {
    const code = await closed;
    if (reason) throw reason.error;
    return { code: reason === undefined ? code : null, stdout: readStdout(), stderr: readStderr() };
  } finally {
    endLimit();
    signal?.removeEventListener("abort", cancel);
  }

  function fail(error: unknown): void {
    terminate({ error });
  }

  function terminate(why: { error: unknown } | null): void {
    if (reason !== undefined) return;
    reason = why;
    endLimit();
    void endProgram(child);
  }
}

/** Describes a command's failure for logs, by its output or else its exit code. */
export function formatCommandFailure({
  command,
  args,
  code,
  stderr,
  stdout,
}: CapturedCommandResult & { command: string; args: readonly string[] }): string {
  const line = [command, ...args].join(" ");
  const detail = quoteAnswer(stderr.trim() || stdout.trim());
  return detail ? `${line} failed: ${detail}` : `${line} exited with code ${code ?? "unknown"}.`;
}

/** Collects the output that `filter` keeps, by default all. Returns a function that reads the text so far. */
function capture(output: Readable, filter: ChunkFilter | undefined, fail: (error: unknown) => void): () => string {
  const decoder = new StringDecoder("utf8");
  let text = "";
  output.on("data", (chunk: Buffer) => {
    try {
      const kept = filter ? filter(chunk) : chunk;
      if (!kept || text.length >= COMMAND_MAX_BUFFER_BYTES) return;
      text += typeof kept === "string" ? kept : decoder.write(kept);
    } catch (error) {
      fail(error);
    }
  });
  return () => text;
}
