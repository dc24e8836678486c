import type { DesktopSettings } from "./desktop-settings.ts";

export type EffectiveThemeMode = "dark" | "light";

/** The theme in use: the settings' own, or the operating system's where they follow it. */
export function resolveEffectiveDesktopThemeMode(settings: DesktopSettings, prefersDark: boolean): EffectiveThemeMode {
  const { themeMode } = settings.app.appearance;
  if (themeMode !== "system") return themeMode;
  return prefersDark ? "dark" : "light";
}

/** The scheme that terminals use. The slot decides, whatever kind of scheme it holds. */
export function resolveEffectiveSchemeId(settings: DesktopSettings, prefersDark: boolean): string {
  const { mode, darkSchemeId, lightSchemeId } = settings.terminal.colorScheme;
  const slot = mode === "app" ? resolveEffectiveDesktopThemeMode(settings, prefersDark) : mode;
  return slot === "dark" ? darkSchemeId : lightSchemeId;
}
