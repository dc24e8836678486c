import type { SettingsPreviewAssets } from "../../settings/preview-assets.ts";
import type { DesktopSettingsState } from "../../settings/settings-state.ts";
import { answering, missing } from "./operation.ts";

const NO_SETTINGS = "Desktop settings unavailable.";

export const settings = {
  /** Sends the current settings to the main and the settings window, and to parts of the client that follow them. */
  broadcastDesktopSettingsState: missing<() => void>(NO_SETTINGS),
  buildDesktopSettingsState: missing<() => DesktopSettingsState>(NO_SETTINGS),
  listDesktopFontFamilies: missing<() => Promise<string[]>>(NO_SETTINGS),
  resetDesktopSettings: missing<(section: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
  resolveSettingsPreviewAssets: answering<() => SettingsPreviewAssets | null>(null),
  /** Takes the new settings, or a function that makes them from the latest ones when it's this write's turn. */
  saveDesktopSettings: missing<(settings: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
};
