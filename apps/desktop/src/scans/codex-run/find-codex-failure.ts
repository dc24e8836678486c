import { truncateDiagnosticText } from "../diagnostic-text.ts";
import {
  createDesktopLocalCodexScanTransportInterruptedError,
  isDesktopLocalCodexScanTransportInterruptedMessage,
} from "../scan-errors.ts";
import type { CodexEvents } from "./codex-events.ts";

/** What the CLI says in any case. */
const HABITS = /^(?:Reading additional input from stdin\.\.\.|WARNING: proceeding, even though .*)\n/gm;

/** Why a run that has ended brought no answer, or null when it did. */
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
  // An older answer may still lie there.
  return unsavedMessage === null ? null : new Error(`Codex scan failed: ${truncateDiagnosticText(unsavedMessage)}`);
}
