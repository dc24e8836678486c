import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { DesktopSettings } from "./desktop-settings.ts";

/** Only the changed values, nested as in the document; null removes a value. */
export interface DesktopSettingsChanges {
  app?: JsonRecord;
  terminal?: JsonRecord;
}

/** Merges changes into a document. The result is not normalised yet. */
export function mergeSettingsChanges(current: DesktopSettings, changes: unknown): DesktopSettings {
  const { app, terminal } = readRecord(changes);
  return { ...current, app: merge(current.app, app), terminal: merge(current.terminal, terminal) };
}

function merge<Value extends object>(current: Value, changes: unknown): Value {
  const merged = new Map(Object.entries(current));
  for (const [key, change] of Object.entries(readRecord(changes))) {
    const before = merged.get(key);
    if (typeof before === "object") merged.set(key, merge(before, change));
    else if (change === null) merged.delete(key);
    else merged.set(key, change);
  }
  return Object.fromEntries(merged) as Value;
}
