/*
 * Serves reading and changing the settings, to the settings channels and to a smaller set for the
 * terminal, and takes reports on whether settings navigation is ready. Changes are given to the
 * store as functions of the current settings, so each builds on what was written before it. They
 * all pass through announced, which broadcasts the new state once the save succeeded.
 */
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
      // Unlike the other handlers here, this one isn't opened to the settings page in the options
      // below.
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
      // Checked before the save is requested, so an unknown mode such as "LIGHT" never takes a
      // place among the waiting writes.
      const themeMode = oneOf(value, DESKTOP_APP_THEME_MODES, "Invalid desktop app theme mode.");
      const patch = { section: "appAppearance", values: { themeMode } };
      // Writes wait for their turn. Applying the patch only then keeps the changes of earlier writes.
      return announced(
        settings.saveDesktopSettings((current: DesktopSettings) => applyDesktopSettingsPatch(current, patch)),
      );
    },
  });

  serve(
    settingsNavigationChannels,
    {
      reportReady: (ready, event) => {
        // Any sender may call this, but only a report from the main window's page has an effect.
        // Whatever isn't exactly true counts as not ready.
        if (senders.isMainWindowPage(event)) mainWindowServices.setSettingsNavigationAvailable(ready === true);
      },
    },
    // Other sites' pages may report, too: each new document first withdraws the previous one's settings dialog.
    { alsoFor: { reportReady: anyone } },
  );

  // Awaits the save first: if it fails, the error goes to the caller and nothing is broadcast. The
  // caller gets the state that its own save returned.
  async function announced(saving: Promise<DesktopSettingsState>): Promise<DesktopSettingsState> {
    const saved = await saving;
    settings.broadcastDesktopSettingsState();
    return saved;
  }
}
