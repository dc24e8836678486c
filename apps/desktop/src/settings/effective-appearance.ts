import type { DesktopSettings } from "./desktop-settings.ts";

export type EffectiveThemeMode = "dark" | "light";

/** The theme in use: the settings' own, or the operating system's where they follow it. */
export function resolveEffectiveDesktopThemeMode(settings: DesktopSettings, prefersDark: boolean): EffectiveThemeMode {
  const { themeMode } = settings.app.appearance;
  if (themeMode !== "system") return themeMode;
  return prefersDark ? "dark" : "light";
}

/** The scheme that terminals use. The dark theme uses the scheme of the dark slot, even if that is a light one. */
export function resolveEffectiveSchemeId(settings: DesktopSettings, prefersDark: boolean): string {
  const { mode, darkSchemeId, lightSchemeId } = settings.terminal.colorScheme;
  const slot = mode === "app" ? resolveEffectiveDesktopThemeMode(settings, prefersDark) : mode;
  return slot === "dark" ? darkSchemeId : lightSchemeId;
}
