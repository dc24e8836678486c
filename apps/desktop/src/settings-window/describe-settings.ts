/*
 * Derives the settings page's explanatory texts from one state object and leaves the page itself
 * alone. Most texts are picked by the current value of a single setting, so they have to be
 * derived again after a change.
 */
import type { DesktopSettingsState } from "../settings/settings-state.ts";

const THEME_NAMES = { system: "System", dark: "Dark", light: "Light" };

/** The texts that depend on the settings, by the id of the element that shows each. */
export function describeSettings({
  settings: { app, terminal },
  effectiveThemeMode,
  prefersDark,
}: DesktopSettingsState): Record<string, string> {
  const { themeMode } = app.appearance;
  const themeName = THEME_NAMES[themeMode];
  // With the app theme on "system" and a dark effective theme, the label reads "Same as app
  // (System)" and the terminal note names the dark preset. In other terminal modes that note is
  // empty, but its key remains.
  return {
    appThemeNote:
      themeMode === "system"
        ? `Following the system ${prefersDark ? "dark" : "light"} appearance right now.`
        : `Using the ${themeMode} app appearance.`,
    layoutNote: {
      split: "New boxes open with both the agent pane and terminal visible.",
      agent: "New boxes open with the agent pane only.",
      terminal: "New boxes open with the terminal only.",
    }[app.workbench.defaultLayout],
    followUpNote: {
      queue: "Press Enter to queue a follow-up while Codex is busy on that thread.",
      steer: "Press Enter to steer the active turn while Codex is busy on that thread.",
    }[app.workbench.codex.followUpMode],
    sameAsAppLabel: `Same as app (${themeName})`,
    terminalThemeNote:
      terminal.colorScheme.mode === "app"
        ? `Using the ${effectiveThemeMode} preset because the app theme is set to ${themeName}.`
        : "",
  };
}
