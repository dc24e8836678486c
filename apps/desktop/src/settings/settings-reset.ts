/*
 * Restores one section of the settings to its defaults and leaves the others as they are. The
 * section id selects a function that picks the values to restore, and these are laid over the
 * normalised current document. The result is a new document; saving it is up to the caller.
 */
import {
  createDefaultDesktopSettings,
  type DesktopAppSettings,
  type DesktopSettings,
  type DesktopTerminalSettings,
  normalizeDesktopSettings,
} from "./desktop-settings.ts";

/** The tabs of the settings window; each has its own "Restore defaults". */
export type DesktopSettingsSectionId =
  | "appGeneral"
  | "appDevOnly"
  | "appNotifications"
  | "appBrowser"
  | "terminalTypography"
  | "terminalColors"
  | "terminalBehavior";

/**
 * The additional section restores the same records as "appGeneral" but keeps the current
 * `workbench.codex`.
 */
export type DesktopSettingsResetSection = DesktopSettingsSectionId | "appAppearanceAndLayout";

/** Picks the default values that the reset of a section restores. */
type PickRestored = (
  defaults: DesktopSettings,
  current: DesktopSettings,
) => { app?: Partial<DesktopAppSettings>; terminal?: Partial<DesktopTerminalSettings> };

// A map, since an object would accept inherited names such as "toString" as sections.
const SECTIONS: ReadonlyMap<unknown, PickRestored> = new Map<DesktopSettingsResetSection, PickRestored>([
  ["appGeneral", ({ app: { appearance, workbench } }) => ({ app: { appearance, workbench } })],
  [
    "appAppearanceAndLayout",
    ({ app: { appearance, workbench } }, current) => ({
      app: { appearance, workbench: { ...workbench, codex: current.app.workbench.codex } },
    }),
  ],
  ["appDevOnly", ({ app: { general } }) => ({ app: { general } })],
  ["appNotifications", ({ app: { notifications } }) => ({ app: { notifications } })],
  ["appBrowser", ({ app: { browser } }) => ({ app: { browser } })],
  ["terminalTypography", ({ terminal: { appearance } }) => ({ terminal: { appearance } })],
  ["terminalColors", ({ terminal: { colorScheme } }) => ({ terminal: { colorScheme } })],
  ["terminalBehavior", ({ terminal: { behavior } }) => ({ terminal: { behavior } })],
]);

/**
 * The ids don't match the document's keys one to one: "appGeneral" restores `appearance` and
 * `workbench`, whereas `app.general` belongs to "appDevOnly".
 */
export function resetDesktopSettingsSection(
  document: unknown,
  sectionId: unknown,
  platform: NodeJS.Platform = process.platform,
): DesktopSettings {
  const pickRestored = SECTIONS.get(sectionId);
  if (!pickRestored) throw new Error(`Unknown desktop settings section: ${sectionId}`);
  // Normalising comes first because a picker may read deep into the current document, as for
  // `workbench.codex`.
  const current = normalizeDesktopSettings(document, platform);
  const restored = pickRestored(createDefaultDesktopSettings(platform), current);
  // Picked records replace the current ones whole. For "appBrowser", `app.browser` becomes the
  // default, the rest of `app` stays, and the absent `terminal` part spreads to nothing.
  return {
    ...current,
    app: { ...current.app, ...restored.app },
    terminal: { ...current.terminal, ...restored.terminal },
  };
}
