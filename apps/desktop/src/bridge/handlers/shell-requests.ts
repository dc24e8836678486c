/*
 * Turns the untyped values that pages send to the shell into checked requests, or throws an error
 * naming the kind of request. Each function builds a new object from the fields it knows, so
 * additional ones are dropped. Most checks refuse a wrong value, while a few optional fields fall
 * back to a default. The functions share no state and can be called in any order.
 */
import { isAbsolute } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { exactText, finiteNumber, list, object, oneOf, record, text } from "../checks.ts";
import {
  DESKTOP_DEBUG_LOG_CATEGORIES,
  type DesktopDebugLogCategory,
  type DesktopDebugMenuItem,
  type DesktopDownloadRequest,
  type SupportImpersonationMenuState,
  type SystemResumeRecoveryReload,
  type ThreadReadyNotification,
} from "../contract/shell.ts";

export function normalizeDesktopDownloadRequest(value: unknown): DesktopDownloadRequest {
  const request = object(value, "Invalid desktop download request.");
  const missing = "Desktop download request requires url and fileName.";
  // One message serves both fields, so the error doesn't tell which of them was missing.
  return { fileName: text(request.fileName, missing), url: text(request.url, missing) };
}

export function normalizeDownloadedFilePath(value: unknown): string {
  // A path can't contain a NUL character, and Node's file functions throw on one. The path is
  // returned exactly as it came, without trimming.
  if (typeof value !== "string" || !isAbsolute(value) || value.includes("\0")) {
    throw new Error("The downloaded file path is invalid.");
  }
  return value;
}

export function normalizeDesktopThreadReadyNotificationRequest(value: unknown): ThreadReadyNotification {
  const invalid = "Invalid desktop thread-ready notification request.";
  const { alias, body, clientThreadId, title } = record(value, invalid);
  return {
    alias: text(alias, invalid),
    body: text(body, invalid),
    clientThreadId: text(clientThreadId, invalid),
    title: text(title, invalid),
  };
}

export function normalizeDesktopClientThreadId(value: unknown): string {
  return text(value, "Invalid desktop client thread id.");
}

export function normalizeDesktopAttentionCount(value: unknown): number {
  // Rounds down and stops at zero: 2.7 becomes 2, and -3 becomes 0.
  return Math.max(0, Math.floor(finiteNumber(value, "Invalid desktop attention count.")));
}

export function normalizeDesktopDebugLogCategories(value: unknown): DesktopDebugLogCategory[] {
  const categories = list(value, "Invalid desktop debug log categories.").map((category) =>
    oneOf(readText(category), DESKTOP_DEBUG_LOG_CATEGORIES, "Invalid desktop debug log category."),
  );
  // Repeated categories are dropped, and the rest keep the order of their first appearance. One
  // unknown category refuses the whole list.
  return [...new Set(categories)];
}

export function normalizeDesktopDebugMenuItems(value: unknown): DesktopDebugMenuItem[] {
  const invalid = "Invalid desktop debug menu item.";
  const items = list(value, "Invalid desktop debug menu items.").map((entry): DesktopDebugMenuItem => {
    const { id, label, type, checked, enabled, group } = record(entry, invalid);
    // The checked state must be sent as a boolean, but enabled may be left out and then counts as
    // true. A group other than "toolWindows" isn't refused; it becomes "diagnostics".
    if (typeof checked !== "boolean" || (enabled !== undefined && typeof enabled !== "boolean"))
      throw new Error(invalid);
    return {
      id: text(id, invalid),
      label: text(label, invalid),
      type: oneOf(type, ["checkbox"], invalid),
      checked,
      enabled: enabled !== false,
      group: group === "toolWindows" ? group : "diagnostics",
    };
  });
  // Ids must be unique within the menu. They are compared after trimming, so "a" and " a " collide
  // and the whole list is refused.
  if (new Set(items.map(({ id }) => id)).size < items.length) throw new Error(invalid);
  return items;
}

export function normalizeDesktopSupportImpersonationMenuState(value: unknown): SupportImpersonationMenuState | null {
  // Both mean that there is no state to show, which isn't an error.
  if (value === null || value === undefined) return null;
  const state = object(value, "Invalid desktop support impersonation menu state.");
  // Only a literal true switches a flag on; the text "true" or a missing field gives false. An
  // empty address becomes null.
  return {
    canImpersonate: state.canImpersonate === true,
    isActive: state.isActive === true,
    targetEmail: readText(state.targetEmail) || null,
  };
}

export function normalizeSystemResumeRecoveryReloadRequest(value: unknown): SystemResumeRecoveryReload {
  const request = record(value, "Invalid system resume recovery reload request.");
  // Zero is accepted as a time, a negative number isn't. The four times are checked one by one and
  // not against each other, so their order isn't guaranteed.
  const time = (name: string) => {
    const milliseconds = finiteNumber(request[name], "Invalid system resume recovery reload timestamp.");
    if (milliseconds < 0) throw new Error("Invalid system resume recovery reload timestamp.");
    return milliseconds;
  };
  const context = (name: string, min: number, max: number) =>
    exactText(request[name], [min, max], "Invalid system resume recovery reload context.");
  // Of these fields only failureCode may be null, and its lower bound is 0 where the other texts
  // start at 1. Leaving it out isn't the same as null: undefined goes on to the text check.
  return {
    foregroundAtMs: time("foregroundAtMs"),
    requestedAtMs: time("requestedAtMs"),
    resumeOccurredAtMs: time("resumeOccurredAtMs"),
    runningDisconnectedAtMs: time("runningDisconnectedAtMs"),
    daemonStatus: context("daemonStatus", 1, 64),
    runtimeInstanceId: context("runtimeInstanceId", 1, 256),
    selectedThreadKey: context("selectedThreadKey", 1, 512),
    failureCode: request.failureCode === null ? null : context("failureCode", 0, 256),
  };
}
