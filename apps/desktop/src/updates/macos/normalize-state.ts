import { type JsonRecord, readChoice, readText } from "@orvane/forgebay-core/read-value";
import type { DesktopUpdaterPhase, DesktopUpdaterState } from "../desktop-updater.ts";

const VALID_PHASES: readonly DesktopUpdaterPhase[] = [
  "checking",
  "downloading",
  "error",
  "idle",
  "installing",
  "ready",
  "unavailable",
];

/** Reads the helper's message about its state. A missing text becomes null, a missing phase or time stays as it was. */
export function normalizeState(message: JsonRecord, current: DesktopUpdaterState): DesktopUpdaterState {
  const { checkedAtMs } = message;
  return {
    checkedAtMs: typeof checkedAtMs === "number" && Number.isFinite(checkedAtMs) ? checkedAtMs : current.checkedAtMs,
    isSupported: true,
    message: readText(message.message) || null,
    phase: readChoice(message.phase, VALID_PHASES, current.phase),
    releaseNotesUrl: readText(message.releaseNotesUrl) || null,
    systemUpdateCommand: null,
    updateDisplayVersion: readText(message.updateDisplayVersion) || null,
    updateVersion: readText(message.updateVersion) || null,
  };
}
