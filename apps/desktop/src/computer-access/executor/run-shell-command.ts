import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import { type CapturedOutput, createOutputCapture } from "./create-output-capture.ts";
import { type ProcessGroupOptions, type ProgramEnd, startProcessGroup } from "./start-process-group.ts";

export interface ShellCommand extends Omit<ProcessGroupOptions, "stderr"> {
  command: string;
  shell: string;
  /** Aborting it ends the command and everything that the command has started. */
  signal: AbortSignal;
  timeoutMs: number;
}

/** Linux's limit for a single argument. */
const LONGEST_ARGUMENT_BYTES = 131_071;

/** Resolves when the shell has ended. Rejects when it can't be started. */
export async function runShellCommand({
  command,
  shell,
  signal,
  timeoutMs,
  ...options
}: ShellCommand): Promise<CapturedOutput & ProgramEnd> {
  const group = startProcessGroup(shell, buildShellArguments(shell, command), options);
  const output = createOutputCapture();
  let isCollecting = true;
  for (const name of ["stdout", "stderr"] as const) {
    // Keeps reading after the shell has ended: a full pipe would block what runs on in the background.
    group.child[name]?.on("data", (chunk: Buffer) => isCollecting && output.add(name, chunk));
  }

  let lastWords = "";
  const endInTime = () => {
    lastWords = describeTimeout(timeoutMs);
    group.end();
  };
  const endLimit = startTimeLimit(timeoutMs, endInTime);
  group.child.once("exit", endLimit);
  signal.addEventListener("abort", group.end);
  try {
    const end = await group.ended;
    return { ...end, ...output.read(lastWords) };
  } finally {
    isCollecting = false;
    endLimit();
    signal.removeEventListener("abort", group.end);
    group.release();
  }
}

function buildShellArguments(shell: string, command: string): string[] {
  if (process.platform !== "linux" || Buffer.byteLength(command) <= LONGEST_ARGUMENT_BYTES) return ["-c", command];
  // At up to four bytes a character, each piece stays below the limit.
  const pieces = command.match(/.{1,32000}/gsu)!;
  const whole = pieces.map((_, index) => `\${${index + 1}}`).join("");
  // `set --` clears the arguments, so that the command sees none, as usual.
  return ["-c", `eval "set --; ${whole}"`, shell, ...pieces];
}

function describeTimeout(timeoutMs: number): string {
  const seconds = Math.max(1, Math.round(timeoutMs / 1000));
  return `Timed out after ${seconds} ${seconds === 1 ? "second" : "seconds"}.\n`;
}
