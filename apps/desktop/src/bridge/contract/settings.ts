/*
 * Lists the channels through which settings are read, changed and watched: one set for the
 * settings window and a smaller one for the web application. Every change answers with a whole
 * `DesktopSettingsState`, and both change events carry one too, so a page can replace the state it
 * holds instead of merging. The object at the end reuses three of the settings window's channels
 * under `editor` instead of declaring them again.
 */
import type { DesktopAppThemeMode } from "../../settings/desktop-settings.ts";
import type { DesktopSettingsChanges } from "../../settings/merge-settings-changes.ts";
import type { SettingsPreviewAssets } from "../../settings/preview-assets.ts";
import type { DesktopSettingsPatch, DesktopSettingsState } from "../../settings/settings-state.ts";
import { event, message, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/**
 * The settings window's channels. The web application can use some of them through `desktopTerminalSettings.editor`.
 */
export const settingsChannels = {
  getState: request<() => DesktopSettingsState>("desktop-settings:get-state"),
  getPreviewAssets: request<() => SettingsPreviewAssets | null>("desktop-settings:get-preview-assets"),
  listFonts: request<() => string[]>("desktop-settings:list-fonts"),
  save: request<(changes: DesktopSettingsChanges) => DesktopSettingsState>("desktop-settings:save", 1),
  updateSection: request<(patch: DesktopSettingsPatch) => DesktopSettingsState>("desktop-settings:update-section", 1),
  resetSection: request<(section: string) => DesktopSettingsState>("desktop-settings:reset-section", 1),
  subscribe: event("desktop-settings:changed", asSent<DesktopSettingsState>()),
};

/**
 * The state type is that of `settingsChannels`, but the channel names differ. A change therefore
 * has two events: this table's belongs to `MainWindowEvent`, the other to `SettingsWindowEvent`.
 */
export const terminalSettingsChannels = {
  getState: request<() => DesktopSettingsState>("desktop-terminal-settings:get-state"),
  setAppThemeMode: request<(themeMode: DesktopAppThemeMode) => DesktopSettingsState>(
    "desktop-terminal-settings:set-app-theme-mode",
    1,
  ),
  subscribe: event("desktop-terminal-settings:changed", asSent<DesktopSettingsState>()),
};

/** Tells whether the web application shows settings in a dialog of its own. */
export const settingsNavigationChannels = {
  reportReady: message<(ready: boolean) => void>("desktop-settings:navigation-ready", 1),
};

/** The page finds it as `window.desktopTerminalSettings`. */
export const terminalSettingsObject = {
  ...terminalSettingsChannels,
  editor: {
    update: settingsChannels.updateSection,
    resetSection: settingsChannels.resetSection,
    listFonts: settingsChannels.listFonts,
  },
};
