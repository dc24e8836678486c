import { truncateDiagnosticText } from "../diagnostic-text.ts";
import {
  createDesktopLocalCodexScanTransportInterruptedError,
  isDesktopLocalCodexScanTransportInterruptedMessage,
} from "../scan-errors.ts";
import type { CodexEvents } from "./codex-events.ts";

/** Why a run that has ended brought no answer, or null when it did. */
export function findCodexFailure(
  {
    plainText,
    turnCompleted,
    turnFailedMessage,
  }: Pick<CodexEvents, "plainText" | "turnCompleted" | "turnFailedMessage">,
  exitCode: number | null,
): Error | null {
  if (turnFailedMessage !== null) {
    return isDesktopLocalCodexScanTransportInterruptedMessage(turnFailedMessage)
      ? createDesktopLocalCodexScanTransportInterruptedError({ rawDiagnostic: turnFailedMessage })
      : new Error(`Codex scan failed: ${truncateDiagnosticText(turnFailedMessage)}`);
  }
  if (exitCode !== 0 || !turnCompleted) {
    const exit = `Codex scan exited ${exitCode ?? "without a status"}.`;
    return new Error(truncateDiagnosticText(readReason(plainText)) ?? exit);
  }
  // The CLI takes this for a success, and an older answer may still lie there.
  const unsaved = /^Failed to write last message file .*/m.exec(plainText);
  return unsaved && new Error(`Codex scan failed: ${truncateDiagnosticText(unsaved[0])}`);
}

/** What the CLI says in any case. */
const HABIT = /^(?:Reading additional input from stdin\.\.\.|WARNING: proceeding, even though .*)$/;
/** Its log of what went wrong on the way, which may quote the project's secrets over several lines. */
const LOG_RECORD = /^\d{4}-\d\d-\d\dT\S+ +[A-Z]+ /;

function readReason(plainText: string): string {
  const lines = plainText.split("\n");
  const errorAt = lines.findLastIndex((line) => line.startsWith("Error: "));
  if (errorAt >= 0) return readParagraph(lines.slice(errorAt));
  const logAt = lines.findIndex((line) => LOG_RECORD.test(line));
  const words = logAt < 0 ? lines : lines.slice(0, logAt);
  return words.filter((line) => !HABIT.test(line)).join("\n");
}

/** A backtrace follows it. */
function readParagraph(lines: readonly string[]): string {
  const end = lines.indexOf("");
  return lines.slice(0, end < 0 ? undefined : end).join("\n");
}
