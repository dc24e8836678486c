import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { stripTerminalColors } from "../diagnostic-text.ts";
import { extractDesktopLocalCodexProgressUpdate, parseJson } from "./extract-progress-update.ts";

/** The CLI's messages about its run so far. */
export interface CodexEvents {
  /**
   * The CLI's last error message or, without one, what it printed before the first log record. Leaves out its other
   * output, which may quote the project's files.
   */
  ownWords: string;
  threadId: string | null;
  turnCompleted: boolean;
  turnFailedMessage: string | null;
  /** The CLI's message that it couldn't save the answer. It exits with 0 all the same. */
  unsavedMessage: string | null;
  /** Reads a line of stdout or stderr. */
  readLine(line: string): void;
  /** Passes on a text about the progress, unless it repeats the latest one. */
  report(progress: string): void;
}

/** The start of a log record, which may continue over any number of lines. */
const LOG_RECORD = /^\d{4}-\d\d-\d\dT\S+ +[A-Z]+ /;
const MOST_OWN_WORDS = 32 * 1024;

export function createCodexEvents(onProgress?: ((text: string) => void) | null): CodexEvents {
  let latest: string | null = null;
  let speaks: "first" | "error" | "others" = "first";
  const events: CodexEvents = {
    ownWords: "",
    threadId: null,
    turnCompleted: false,
    turnFailedMessage: null,
    unsavedMessage: null,
    readLine,
    report,
  };
  return events;

  function readLine(line: string): void {
    const text = stripTerminalColors(line).trim();
    // A truncated event must not pass for a plain line.
    if (text.startsWith("{")) readEvent(readRecord(parseJson(text)));
    else readPlainLine(text);
  }

  function readPlainLine(text: string): void {
    if (text.startsWith("Failed to write last message file ")) events.unsavedMessage ??= text;
    if (text.startsWith("Error: ")) {
      speaks = "error";
      events.ownWords = "";
    } else if (LOG_RECORD.test(text) || (speaks === "error" && text === "")) {
      // Skips what follows: a log record or, after an empty line, an error's backtrace.
      speaks = "others";
    }
    if (speaks !== "others" && events.ownWords.length < MOST_OWN_WORDS) events.ownWords += `${text}\n`;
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
