/*
 * Keeps the main window's position and mode in a JSON file between runs. Reading parses the file
 * and passes the value through a strict check, so callers get a complete state or null. Writing
 * goes through a temporary file that replaces the real one. File errors in either direction are
 * logged and not thrown, so a lost state can't stop the window from opening or closing.
 */
import { chmodSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { errorMessage } from "../../foundation/describe-error.ts";
import { LOG_TAG } from "../../foundation/log-tag.ts";
import type { Rectangle } from "../../platform/events.ts";
import { copyBounds, isValidBounds } from "./fit-window-bounds.ts";

export interface StoredMainWindowState {
  version: 1;
  /** Where the window stands when it is neither maximised, minimised nor in full screen. */
  bounds: Rectangle;
  isMaximized: boolean;
  isFullScreen: boolean;
  displayBounds: Rectangle | null;
}

export function resolveMainWindowStatePath(userDataDir: string): string {
  return join(userDataDir, "desktop-window-state.json");
}

/** Null when there is no file or nothing usable in it. */
export function readMainWindowState(statePath: string): StoredMainWindowState | null {
  let value: unknown;
  try {
    value = JSON.parse(readFileSync(statePath, "utf8"));
  } catch (error) {
    // A missing file is normal and stays silent. Malformed JSON has no such code, so it is logged
    // like any other read error.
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
  // It lies in the same folder, so the rename stays within one file system.
  const temporaryPath = `${statePath}.tmp`;
  try {
    mkdirSync(dirname(statePath), { recursive: true, mode: 0o700 });
    writeFileSync(temporaryPath, `${JSON.stringify(state, null, 2)}\n`, { mode: 0o600 });
    // A file left over from an interrupted write keeps the mode that it had.
    chmodSync(temporaryPath, 0o600);
    // Only a fully written file takes the real name. If an earlier step fails, the previous state
    // stays as it was.
    renameSync(temporaryPath, statePath);
  } catch (error) {
    removeTemporaryFile(temporaryPath);
    console.warn(LOG_TAG, "failed to write main window state", { error: errorMessage(error), statePath });
  }
}

/**
 * Checks everything before it copies anything: one bad field rejects the whole state. The result
 * is a new object, so unknown fields in the file are left behind.
 */
export function normalizeStoredMainWindowState(value: unknown): StoredMainWindowState | null {
  if (typeof value !== "object" || value === null) return null;
  const { version, bounds, isMaximized, isFullScreen, displayBounds } = value as Record<string, unknown>;
  // There is no conversion between versions: a file with version 2, or with the text "1", counts
  // as invalid.
  if (version !== 1 || !isValidBounds(bounds)) return null;
  if (typeof isMaximized !== "boolean" || typeof isFullScreen !== "boolean") return null;
  if (displayBounds !== null && !isValidBounds(displayBounds)) return null;
  return {
    version,
    bounds: copyBounds(bounds),
    isMaximized,
    isFullScreen,
    displayBounds: displayBounds && copyBounds(displayBounds),
  };
}

function removeTemporaryFile(temporaryPath: string): void {
  try {
    // With force, a temporary file that was never created is no error.
    rmSync(temporaryPath, { force: true });
  } catch (error) {
    // Caught here so that the caller still gets to log the write error that led to this.
    console.warn(LOG_TAG, "failed to clean up temporary main window state", {
      error: errorMessage(error),
      temporaryPath,
    });
  }
}
