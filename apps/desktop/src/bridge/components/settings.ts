import type { SettingsPreviewAssets } from "../../settings/preview-assets.ts";
import type { DesktopSettingsState } from "../../settings/settings-state.ts";
import { answering, missing } from "./operation.ts";

const NO_SETTINGS = "Desktop settings unavailable.";

export const settings = {
  /** Tells everyone who follows the settings, both windows included. */
  broadcastDesktopSettingsState: missing<() => void>(NO_SETTINGS),
  buildDesktopSettingsState: missing<() => DesktopSettingsState>(NO_SETTINGS),
  listDesktopFontFamilies: missing<() => Promise<string[]>>(NO_SETTINGS),
  resetDesktopSettings: missing<(section: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
  resolveSettingsPreviewAssets: answering<() => SettingsPreviewAssets | null>(null),
  /** Takes a document, or a function that makes it from the latest one when the write's turn has come. */
  saveDesktopSettings: missing<(settings: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
};
