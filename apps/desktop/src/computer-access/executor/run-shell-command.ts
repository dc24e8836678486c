import { startTimeLimit } from "@orvane/forgebay-core/time-limit";
import { type CapturedOutput, createOutputCapture } from "./create-output-capture.ts";
import { type ProcessGroupOptions, type ProgramEnd, startProcessGroup } from "./start-process-group.ts";

export interface ShellCommand extends Omit<ProcessGroupOptions, "stderr"> {
  command: string;
  shell: string;
  /** Ends the command with everything that it has started. */
  signal: AbortSignal;
  timeoutMs: number;
}

/** Linux starts no program with a longer one. */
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
    // Read to the last, also when it no longer counts: what goes on in the background must not get stuck.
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
  // A character takes up to four bytes.
  const pieces = command.match(/.{1,32000}/gsu)!;
  const whole = pieces.map((_, index) => `\${${index + 1}}`).join("");
  // The command itself gets no arguments, as any other.
  return ["-c", `eval "set --; ${whole}"`, shell, ...pieces];
}

function describeTimeout(timeoutMs: number): string {
  const seconds = Math.max(1, Math.round(timeoutMs / 1000));
  return `Timed out after ${seconds} ${seconds === 1 ? "second" : "seconds"}.\n`;
}
