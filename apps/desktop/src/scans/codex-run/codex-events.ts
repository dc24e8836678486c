import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { stripTerminalColors } from "../diagnostic-text.ts";
import { extractDesktopLocalCodexProgressUpdate, parseJson } from "./extract-progress-update.ts";

/** What the CLI has told of its run so far. */
export interface CodexEvents {
  /** Its last error, or else what it said before anything was logged. The rest may quote the project's files. */
  ownWords: string;
  threadId: string | null;
  turnCompleted: boolean;
  turnFailedMessage: string | null;
  /** Says that the answer couldn't be saved, which the CLI takes for a success. */
  unsavedMessage: string | null;
  /** Takes a line of either output. */
  readLine(line: string): void;
  /** Tells the person what is going on, unless that stands there already. */
  report(progress: string): void;
}

/** Of what went wrong on the way. Any number of lines may follow that belong to it. */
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
    // Also one that broke off.
    if (text.startsWith("{")) readEvent(readRecord(parseJson(text)));
    else readPlainLine(text);
  }

  function readPlainLine(text: string): void {
    if (text.startsWith("Failed to write last message file ")) events.unsavedMessage ??= text;
    if (text.startsWith("Error: ")) {
      speaks = "error";
      events.ownWords = "";
    } else if (LOG_RECORD.test(text) || (speaks === "error" && text === "")) {
      // After an error, it's a backtrace.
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
