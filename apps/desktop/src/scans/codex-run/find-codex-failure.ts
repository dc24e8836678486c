import { truncateDiagnosticText } from "../diagnostic-text.ts";
import {
  createDesktopLocalCodexScanTransportInterruptedError,
  isDesktopLocalCodexScanTransportInterruptedMessage,
} from "../scan-errors.ts";
import type { CodexEvents } from "./codex-events.ts";

/** What the CLI prints even if nothing is wrong. */
const HABITS = /^(?:Reading additional input from stdin\.\.\.|WARNING: proceeding, even though .*)\n/gm;

/** Returns why a finished run has brought no answer, or null if it has brought one. */
export function findCodexFailure(
  {
    ownWords,
    turnCompleted,
    turnFailedMessage,
    unsavedMessage,
  }: Pick<CodexEvents, "ownWords" | "turnCompleted" | "turnFailedMessage" | "unsavedMessage">,
  exitCode: number | null,
): Error | null {
  if (turnFailedMessage !== null) {
    return isDesktopLocalCodexScanTransportInterruptedMessage(turnFailedMessage)
      ? createDesktopLocalCodexScanTransportInterruptedError({ rawDiagnostic: turnFailedMessage })
      : new Error(`Codex scan failed: ${truncateDiagnosticText(turnFailedMessage)}`);
  }
  if (exitCode !== 0 || !turnCompleted) {
    const exit = `Codex scan exited ${exitCode ?? "without a status"}.`;
    return new Error(truncateDiagnosticText(ownWords.replace(HABITS, "")) ?? exit);
  }
  // An answer that couldn't be saved is a failure, too: the file may still have an older one.
  return unsavedMessage === null ? null : new Error(`Codex scan failed: ${truncateDiagnosticText(unsavedMessage)}`);
}
