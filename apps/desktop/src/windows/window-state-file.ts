/*
 * Keeps the main window's bounds and flags in one JSON file in the user data folder. Errors in
 * either direction end in a logged warning instead of an exception, and what is read gets checked
 * field by field before a caller sees it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { readRecord } from "@orvane/forgebay-core/read-value";
import { replaceFileSync } from "@orvane/forgebay-core/replace-file";
import type { Rectangle } from "../platform/events.ts";
import { copyBounds, isValidBounds } from "./fit-window-bounds.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface StoredMainWindowState {
  version: 1;
  /** Where the window stands when it is neither maximised, minimised nor in full screen. */
  bounds: Rectangle;
  /**
   * Independent of isFullScreen: both can be true, and bounds still holds the normal size.
   */
  isMaximized: boolean;
  isFullScreen: boolean;
  displayBounds: Rectangle | null;
}

export function resolveMainWindowStatePath(userDataDir: string): string {
  return join(userDataDir, "desktop-window-state.json");
}

/** Null when there is no file or nothing usable in it. */
export function readMainWindowState(statePath: string): StoredMainWindowState | null {
  // Stays unknown until normalizing, since valid JSON can hold anything.
  let value: unknown;
  try {
    value = JSON.parse(readFileSync(statePath, "utf8"));
  } catch (error) {
    // A missing file is normal, as on a first start, so it causes no warning.
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") {
      console.warn(LOG_TAG, "failed to read main window state", { error: errorMessage(error), statePath });
    }
    return null;
  }
  const state = normalizeStoredMainWindowState(value);
  if (!state) console.warn(LOG_TAG, "ignored invalid main window state", { statePath });
  return state;
}

/** Synchronous: the last write happens while the window is closing. */
export function writeMainWindowState(statePath: string, state: StoredMainWindowState): void {
  try {
    replaceFileSync(statePath, `${JSON.stringify(state, null, 2)}\n`, PRIVATE_FILE);
  } catch (error) {
    console.warn(LOG_TAG, "failed to write main window state", { error: errorMessage(error), statePath });
  }
}

export function normalizeStoredMainWindowState(value: unknown): StoredMainWindowState | null {
  const { version, bounds, isMaximized, isFullScreen, displayBounds } = readRecord(value);
  // The number 1 is required: a file with version "1" is rejected as a whole, as are bounds with a
  // width of 0.
  if (version !== 1 || !isValidBounds(bounds)) return null;
  if (typeof isMaximized !== "boolean" || typeof isFullScreen !== "boolean") return null;
  // Null is a valid value here, but a missing key is undefined and fails the check.
  if (displayBounds !== null && !isValidBounds(displayBounds)) return null;
  // Builds a new object from the known fields, so extra keys in the file are dropped.
  return {
    version,
    bounds: copyBounds(bounds),
    isMaximized,
    isFullScreen,
    displayBounds: displayBounds && copyBounds(displayBounds),
  };
}
