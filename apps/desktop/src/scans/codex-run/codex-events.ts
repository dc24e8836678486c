import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { stripTerminalColors } from "../diagnostic-text.ts";
import { keepEnd } from "./create-output-reader.ts";
import { extractDesktopLocalCodexProgressUpdate, parseJson } from "./extract-progress-update.ts";

/** What the CLI has told of its run so far. */
export interface CodexEvents {
  /** The end of what it wrote beside events, which alone may quote the project's files. */
  plainText: string;
  threadId: string | null;
  turnCompleted: boolean;
  turnFailedMessage: string | null;
  /** Takes a line of either output. */
  readLine(line: string): void;
  /** Tells the person what is going on, unless that stands there already. */
  report(progress: string): void;
}

export function createCodexEvents(onProgress?: ((text: string) => void) | null): CodexEvents {
  let latest: string | null = null;
  const events: CodexEvents = {
    plainText: "",
    threadId: null,
    turnCompleted: false,
    turnFailedMessage: null,
    readLine,
    report,
  };
  return events;

  function readLine(line: string): void {
    const text = stripTerminalColors(line).trim();
    // Also one that broke off.
    if (!text.startsWith("{")) events.plainText = keepEnd(`${events.plainText}${text}\n`);
    else readEvent(readRecord(parseJson(text)));
  }

  function readEvent(event: Readonly<JsonRecord>): void {
    if (event.type === "thread.started") events.threadId ??= readText(event.thread_id) || null;
    if (event.type === "turn.completed") events.turnCompleted = true;
    if (event.type === "turn.failed") {
      const message = readText(readRecord(event.error).message) || readText(event.message);
      events.turnFailedMessage ??= message || "Codex turn failed.";
    }
    const progress = extractDesktopLocalCodexProgressUpdate(event);
    if (progress) report(progress);
  }

  function report(progress: string): void {
    if (progress === latest) return;
    latest = progress;
    onProgress?.(progress);
  }
}
