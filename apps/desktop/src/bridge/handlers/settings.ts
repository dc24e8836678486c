import { DESKTOP_APP_THEME_MODES } from "../../settings/app-settings.ts";
import type { DesktopSettings } from "../../settings/desktop-settings.ts";
import { mergeSettingsChanges } from "../../settings/merge-settings-changes.ts";
import { applyDesktopSettingsPatch, type DesktopSettingsState } from "../../settings/settings-state.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { oneOf } from "../checks.ts";
import { settingsChannels, settingsNavigationChannels, terminalSettingsChannels } from "../contract/settings.ts";
import { anyone } from "../serve-channels.ts";

export function serveSettings({ components, senders, serve }: BridgeContext): void {
  const { mainWindowServices, settings } = components;
  const { isSettingsPage } = senders;

  serve(
    settingsChannels,
    {
      getState: () => settings.buildDesktopSettingsState(),
      getPreviewAssets: () => settings.resolveSettingsPreviewAssets(),
      listFonts: () => settings.listDesktopFontFamilies(),
      save: (changes) =>
        announced(settings.saveDesktopSettings((current: DesktopSettings) => mergeSettingsChanges(current, changes))),
      updateSection: (patch) =>
        announced(
          settings.saveDesktopSettings((current: DesktopSettings) => applyDesktopSettingsPatch(current, patch)),
        ),
      resetSection: (section) => announced(settings.resetDesktopSettings(section)),
    },
    {
      alsoFor: {
        getState: isSettingsPage,
        getPreviewAssets: isSettingsPage,
        listFonts: isSettingsPage,
        save: isSettingsPage,
        resetSection: isSettingsPage,
      },
    },
  );

  serve(terminalSettingsChannels, {
    getState: () => settings.buildDesktopSettingsState(),
    setAppThemeMode: (value) => {
      const themeMode = oneOf(value, DESKTOP_APP_THEME_MODES, "Invalid desktop app theme mode.");
      const patch = { section: "appAppearance", values: { themeMode } };
      // Built when the write's turn comes, so that changes still in the queue stay.
      return announced(
        settings.saveDesktopSettings((current: DesktopSettings) => applyDesktopSettingsPatch(current, patch)),
      );
    },
  });

  serve(
    settingsNavigationChannels,
    {
      reportReady: (ready, event) => {
        if (senders.isMainWindowPage(event)) mainWindowServices.setSettingsNavigationAvailable(ready === true);
      },
    },
    // Every document of the main window withdraws the offer of the one before it.
    { alsoFor: { reportReady: anyone } },
  );

  async function announced(saving: Promise<DesktopSettingsState>): Promise<DesktopSettingsState> {
    const saved = await saving;
    settings.broadcastDesktopSettingsState();
    return saved;
  }
}
