import type { ThemeMode } from "../boot-window/boot-page.ts";

// The boot page paints the same colours, so that moving between window, boot page and overlay shows no flash.
const BACKGROUND_COLORS: Record<ThemeMode, string> = { dark: "#09090b", light: "#ffffff" };

export function resolveMainWindowThemeMode({ effectiveThemeMode }: { effectiveThemeMode: string }): ThemeMode {
  return effectiveThemeMode === "dark" ? "dark" : "light";
}

export function resolveMainWindowBackgroundColor(settings: { effectiveThemeMode: string }): string {
  return BACKGROUND_COLORS[resolveMainWindowThemeMode(settings)];
}
