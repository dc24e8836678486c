import {
  DEFAULT_DESKTOP_INIT_SCAN_FOCUS,
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_INIT_SCAN_FOCI,
  type DesktopInitScanCategory,
  type DesktopInitScanFocus,
} from "@orvane/forgebay-core/init-contract/scans";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import { createDesktopInitRequestValidationError } from "./request-validation-error.ts";

/** Readers for values that requests for several operations have in common. */

export function normalizeSelectedAgents(value: unknown): SelectedAgents {
  const { codex, claudeCode } = readRecord(value);
  return { codex: codex === true, claudeCode: claudeCode === true };
}

/** The kind of machine that the project gets; null while nobody has chosen. */
export function normalizeOptionalProjectInstanceTypeKey(value: unknown): string | null {
  if (value === null || value === undefined) return null;
  const key = readText(value);
  if (!key) throw new Error("Desktop local prep instance type is invalid.");
  return key;
}

export function normalizeDesktopInitScanFocus(value: unknown): DesktopInitScanFocus {
  if (value === null || value === undefined || value === "") return DEFAULT_DESKTOP_INIT_SCAN_FOCUS;
  const focus = DESKTOP_INIT_SCAN_FOCI.find((known) => known === value);
  if (!focus) throw createDesktopInitRequestValidationError("Invalid desktop setup scan focus.");
  return focus;
}

/** Returns all categories if the request has no list of them. */
export function normalizeLocalPrepScanCategories(value: unknown): DesktopInitScanCategory[] {
  const requested: readonly unknown[] = Array.isArray(value) ? value : DESKTOP_INIT_SCAN_CATEGORIES;
  if (!requested.every((category) => DESKTOP_INIT_SCAN_CATEGORIES.some((known) => known === category))) {
    throw createDesktopInitRequestValidationError("Invalid desktop setup scan category.");
  }
  return DESKTOP_INIT_SCAN_CATEGORIES.filter((category) => requested.includes(category));
}
