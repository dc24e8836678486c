import { appendFile, chmod, mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { formatWithOptions } from "node:util";
import { describeError } from "@orvane/forgebay-core/describe-error";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { LOG_TAG } from "./log-tag.ts";
import { redactUrls } from "./redact-urls.ts";

export const DESKTOP_MAIN_LOG_LEVELS = ["log", "info", "warn", "error"] as const;
export const DESKTOP_MAIN_LOG_DEPTH = 6;
export const DESKTOP_MAIN_LOG_FILE_NAME = "desktop-main.log";
export const PROD_STATE_ROOT = ".forgebay";
export const DEV_STATE_ROOT = ".forgebay-dev";

type LogLevel = (typeof DESKTOP_MAIN_LOG_LEVELS)[number];
type LogConsole = Record<LogLevel, (...args: unknown[]) => void>;

export interface DesktopMainLogCapture {
  readonly logPath: string;
  /** Resolves when everything logged so far has reached the file, or failed to. */
  drain(): Promise<void>;
  restore(): void;
}

/** Keeps a copy of everything that the process writes to its console. Logging never waits for the disk. */
export function installDesktopMainLogCapture({
  logPath,
  consoleImpl = console,
}: {
  logPath: string;
  consoleImpl?: LogConsole;
}): DesktopMainLogCapture {
  if (typeof logPath !== "string" || !logPath.trim()) throw new Error("Desktop main log capture requires a log path.");
  const own = Object.fromEntries(
    DESKTOP_MAIN_LOG_LEVELS.map((level) => [level, consoleImpl[level].bind(consoleImpl)]),
  ) as LogConsole;
  let failed = false;
  let isPrivate = false;
  let waiting = "";
  let writes = Promise.resolve();

  for (const level of DESKTOP_MAIN_LOG_LEVELS) {
    consoleImpl[level] = (...args) => {
      if (!failed) {
        // One write takes all waiting records: with a write for each, the file would fall ever further behind in busy
        // times.
        if (waiting === "") writes = writes.then(append);
        // Rendered now: the objects may change before the write.
        waiting += formatRecord(level, args);
      }
      own[level](...args);
    };
  }
  for (const stream of [process.stdout, process.stderr]) stream.on("error", goOn);
  return { logPath, drain: () => writes, restore };

  function restore(): void {
    Object.assign(consoleImpl, own);
    for (const stream of [process.stdout, process.stderr]) stream.off("error", goOn);
  }

  async function append(): Promise<void> {
    const records = waiting;
    waiting = "";
    try {
      await mkdir(dirname(logPath), { recursive: true, mode: 0o755 });
      await appendFile(logPath, records, { mode: PRIVATE_FILE.mode });
      // Earlier versions let everybody read the file. Some file systems don't support modes.
      if (!isPrivate) await chmod(logPath, PRIVATE_FILE.mode).catch(() => {});
      isPrivate = true;
    } catch (error) {
      failed = true;
      own.error(LOG_TAG, "failed to append main log", { error: describeError(error), logPath });
    }
  }
}

export function resolveDesktopMainLogPath({
  homeDir = homedir(),
  isPackaged,
}: {
  homeDir?: string;
  isPackaged: boolean;
}): string {
  return join(homeDir, isPackaged ? PROD_STATE_ROOT : DEV_STATE_ROOT, "logs", DESKTOP_MAIN_LOG_FILE_NAME);
}

/**
 * Ignores write errors after the terminal has closed. As uncaught errors, they would be logged, which would fail again.
 */
function goOn(): void {}

function formatRecord(level: LogLevel, args: unknown[]): string {
  const options = {
    breakLength: Number.POSITIVE_INFINITY,
    colors: false,
    compact: true,
    depth: DESKTOP_MAIN_LOG_DEPTH,
  };
  // Covers all messages: Electron's own warnings about pages that fail to load contain whole URLs.
  const text = redactUrls(formatWithOptions(options, ...args));
  return `${new Date().toISOString()} ${level.toUpperCase()} ${text}\n`;
}
