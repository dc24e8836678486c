import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";

const DEFAULT_COLS = 100;
const DEFAULT_ROWS = 30;
const MAX_DIMENSION = 2_000;
const MAX_TITLE_LENGTH = 512;
const NO_THREAD = "Codex Terminal requires a Codex thread.";

export interface TerminalSize {
  cols: number;
  rows: number;
}

/** A thread that the machine has, or one that begins in the terminal. */
export type TerminalThread =
  { mode: "resume"; threadId: string; sessionPath: string } | { mode: "new_thread"; startupAttemptId: string };

export interface OpenRequest extends TerminalSize {
  thread: TerminalThread;
  /** The machine to reach. */
  instanceId: string;
  /** The project's Template box. The thread may run on another machine. */
  primaryInstanceId: string;
  clientThreadId: string;
  threadTitle: string;
  allowWake: boolean;
}

/** Reads what a page sent. Throws an error that names the first invalid field. */
export function readOpenRequest(fields: Readonly<JsonRecord>): OpenRequest {
  const { mode } = fields;
  if (mode !== "resume" && mode !== "new_thread") throw new Error("Codex Terminal requires an open mode.");
  requireText(fields.alias, "Codex Terminal requires a forgebay alias.");
  const instanceId = requireText(fields.instanceId, "Codex Terminal requires a forgebay instance.");
  const primaryInstanceId = requireText(fields.primaryInstanceId, "Codex Terminal requires a Template box instance.");
  const clientThreadId = readThreadIdentity(fields);
  return {
    thread: mode === "resume" ? readExistingThread(fields) : readNewThread(fields),
    instanceId,
    primaryInstanceId,
    clientThreadId,
    threadTitle: readText(fields.threadTitle).slice(0, MAX_TITLE_LENGTH) || "Codex thread",
    allowWake: fields.allowWake === true,
    ...readSize(fields),
  };
}

export function readThreadIdentity({ clientThreadId }: Readonly<JsonRecord>): string {
  return requireText(clientThreadId, "Codex Terminal requires a thread identity.");
}

export function readSize({ cols, rows }: Readonly<JsonRecord>): TerminalSize {
  return { cols: readDimension(cols, DEFAULT_COLS), rows: readDimension(rows, DEFAULT_ROWS) };
}

function readExistingThread(fields: Readonly<JsonRecord>): TerminalThread {
  const threadId = requireText(fields.threadId, NO_THREAD);
  // Refuses an id that the CLI would mistake for an option.
  if (threadId.startsWith("-")) throw new Error(NO_THREAD);
  const sessionPath = requireText(fields.sessionPath, "Codex Terminal requires a Codex session path.");
  return { mode: "resume", threadId, sessionPath };
}

function readNewThread({ startupAttemptId }: Readonly<JsonRecord>): TerminalThread {
  const id = requireText(startupAttemptId, "Codex Terminal requires a startup attempt.");
  return { mode: "new_thread", startupAttemptId: id };
}

function requireText(value: unknown, failure: string): string {
  const text = readText(value);
  if (text === "") throw new Error(failure);
  return text;
}

function readDimension(value: unknown, fallback: number): number {
  const isSize = Number.isSafeInteger(value) && (value as number) >= 1 && (value as number) <= MAX_DIMENSION;
  return isSize ? (value as number) : fallback;
}
