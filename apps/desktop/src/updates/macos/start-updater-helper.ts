import { type ChildProcess, spawn } from "node:child_process";
import { stopProgram } from "@orvane/forgebay-core/start-program";
import { redactUrls } from "../../foundation/redact-urls.ts";
import { LOG_TAG } from "../log-tag.ts";
import { consumeJsonLines } from "./consume-json-lines.ts";

const MAX_LINE_LENGTH = 1024 * 1024;
const MAX_LINES_PER_MINUTE = 1_000;
const MAX_COMPLAINT_LENGTH = 10_000;

export type UpdaterCommand = "check-now" | "install-ready-update" | "shutdown";

export interface UpdaterHelper {
  readonly pid: number | undefined;
  /** Lets this process end before the helper does. The helper's output isn't read any more. */
  detach(): void;
  /** Returns whether the helper can receive the command. */
  send(command: UpdaterCommand): boolean;
  /** Sends a command and closes the helper's input. */
  sendLast(command: UpdaterCommand): boolean;
  /** Ends the helper, by force when it doesn't listen. */
  stop(): void;
}

export interface UpdaterHelperDeps {
  appBundlePath: string;
  helperPath: string;
  /** The helper could not be started. Some reasons make the call itself throw instead. */
  onError(error: Error): void;
  onExit(code: number | null, signal: NodeJS.Signals | null): void;
  onLine(line: string): void;
}

/** Starts the program that does the client's update work. The two talk in lines over its input and output. */
export function startUpdaterHelper(deps: UpdaterHelperDeps): UpdaterHelper {
  const { appBundlePath, helperPath, onError, onExit, onLine } = deps;
  // The type allows for missing streams: with too many files open, `spawn` creates none.
  const child: ChildProcess = spawn(helperPath, ["--bundle-path", appBundlePath]);
  const { stdin, stdout, stderr } = child;
  // Ignores errors from writing to a helper that has just ended.
  for (const stream of [stdin, stdout, stderr]) stream?.on("error", () => {});
  child.on("error", onError).on("exit", onExit);
  stdout?.setEncoding("utf8").on(
    "data",
    createLineReader(onLine, () => stopProgram(child)),
  );
  stderr?.setEncoding("utf8").on("data", (chunk: string) => {
    const text = chunk.trim().slice(0, MAX_COMPLAINT_LENGTH);
    if (text) console.warn(LOG_TAG, `updater stderr ${redactUrls(text)}`);
    // Limits the log: a helper that complains without end would fill the disk.
    stderr.pause();
    setTimeout(() => stderr.resume(), 1_000).unref();
  });

  return {
    pid: child.pid,
    detach() {
      console.info(LOG_TAG, "detaching desktop updater helper");
      child.unref();
      stdout?.destroy();
      stderr?.destroy();
    },
    send(command) {
      if (!canListen()) return false;
      stdin?.write(`${JSON.stringify({ command })}\n`);
      return true;
    },
    sendLast(command) {
      if (!canListen()) return false;
      stdin?.end(`${JSON.stringify({ command })}\n`);
      return true;
    },
    stop: () => stopProgram(child),
  };

  /** Also checks the process id, since a helper that couldn't be started still has a writable input. */
  function canListen(): boolean {
    return child.pid !== undefined && !!stdin?.writable;
  }
}

/** Gives up on a helper that writes far too much: reading it would keep this process from everything else. */
function createLineReader(onLine: (line: string) => void, giveUp: () => void): (chunk: string) => void {
  let buffer = "";
  let lineCount = 0;
  let minuteStartedAt = performance.now();
  return (chunk) => {
    const { lines, remainder } = consumeJsonLines(buffer, chunk);
    buffer = remainder;
    if (performance.now() - minuteStartedAt > 60_000) {
      minuteStartedAt = performance.now();
      lineCount = 0;
    }
    for (const line of lines) {
      lineCount += 1;
      if (lineCount > MAX_LINES_PER_MINUTE) break;
      onLine(line);
    }
    if (lineCount > MAX_LINES_PER_MINUTE || buffer.length > MAX_LINE_LENGTH) giveUp();
  };
}
