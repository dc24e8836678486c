import { isRecord, type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import type { DesktopSettings } from "./desktop-settings.ts";

/** New values for some keys of one section. */
export interface DesktopSettingsPatch {
  section: DesktopSettingsPatchSection;
  values: JsonRecord;
}

export type DesktopSettingsPatchSection =
  | "appAppearance"
  | "appWorkbench"
  | "appNotifications"
  | "appBrowser"
  | "terminalTypography"
  | "terminalColors"
  | "terminalBehavior";

interface PatchTarget {
  group: "app" | "terminal";
  key: string;
  /** Records within the section that are merged, so that they keep the keys which a patch leaves out. */
  nested?: readonly string[];
}

// A map, since an object would accept inherited names such as "toString" as sections.
const PATCH_TARGETS: ReadonlyMap<unknown, PatchTarget> = new Map<DesktopSettingsPatchSection, PatchTarget>([
  ["appAppearance", { group: "app", key: "appearance" }],
  ["appWorkbench", { group: "app", key: "workbench", nested: ["codex", "threadList"] }],
  ["appNotifications", { group: "app", key: "notifications" }],
  ["appBrowser", { group: "app", key: "browser" }],
  ["terminalTypography", { group: "terminal", key: "appearance" }],
  ["terminalColors", { group: "terminal", key: "colorScheme" }],
  ["terminalBehavior", { group: "terminal", key: "behavior", nested: ["bell"] }],
]);

/** Merges a page's patch into the document. The result is not normalised yet. */
export function applyDesktopSettingsPatch(current: DesktopSettings, patch: unknown): unknown {
  const { section, values } = readRecord(patch);
  const target = PATCH_TARGETS.get(section);
  if (!target) throw new Error("Unknown desktop settings section.");
  if (!isRecord(values)) throw new Error("Desktop settings values must be an object.");
  const group = readRecord(current[target.group]);
  const before = readRecord(group[target.key]);
  const after: JsonRecord = { ...before, ...values };
  for (const key of target.nested ?? []) {
    after[key] = { ...readRecord(before[key]), ...readRecord(values[key]) };
  }
  return { ...current, [target.group]: { ...group, [target.key]: after } };
}
