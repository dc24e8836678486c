/*
 * Checks and cleans one wizard record, both when it is saved and when it is read back. Missing
 * fields become null and unknown keys are left out, but a text field of the wrong type throws.
 */
import { isRecord } from "@orvane/forgebay-core/read-value";

/** How far the first-run wizard has come. */
export interface DesktopOnboardingState {
  version: 1;
  currentStep: string | null;
  inFlightOperationId: string | null;
  lastSelectedProjectRoot: string | null;
  mobilePromptDismissed: boolean;
  updatedAt: string | null;
}

export function normalizeDesktopOnboardingState(
  value: unknown,
  { touchUpdatedAt = true }: { touchUpdatedAt?: boolean } = {},
): DesktopOnboardingState {
  if (!isRecord(value)) {
    throw new Error("Invalid desktop onboarding state.");
  }
  const state = value as Record<keyof DesktopOnboardingState, unknown>;
  // Checked even when a new time is about to replace it, so a number here is refused in both
  // modes.
  const updatedAt = readOptionalText(state.updatedAt, "updated at");
  return {
    version: 1,
    currentStep: readOptionalText(state.currentStep, "current step"),
    inFlightOperationId: readOptionalText(state.inFlightOperationId, "operation id"),
    lastSelectedProjectRoot: readOptionalText(state.lastSelectedProjectRoot, "project root"),
    mobilePromptDismissed: state.mobilePromptDismissed === true,
    updatedAt: touchUpdatedAt ? new Date().toISOString() : updatedAt,
  };
}

function readOptionalText(value: unknown, label: string): string | null {
  if (value === undefined || value === null) return null;
  if (typeof value !== "string") throw new Error(`Invalid desktop onboarding ${label}.`);
  // Blank text counts as missing: " project " gives "project" and "  " gives null.
  return value.trim() || null;
}
