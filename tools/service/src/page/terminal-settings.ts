import type { ITerminalOptions, ITheme } from "@xterm/xterm";
import type { DesktopSettingsState } from "./client.ts";

export type TerminalBehavior = DesktopSettingsState["settings"]["terminal"]["behavior"];
type ColorScheme = DesktopSettingsState["effectiveColorScheme"];

const COLORS = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"];
const ANSI_COLORS = [...COLORS, ...COLORS.map((name) => `bright${name[0]!.toUpperCase()}${name.slice(1)}`)];

/** The terminal's options as the settings want them. */
export function buildTerminalOptions({
  effectiveColorScheme: scheme,
  settings: {
    terminal: { appearance, behavior, colorScheme },
  },
}: DesktopSettingsState): ITerminalOptions {
  const { fontFamily, ...shape } = appearance;
  const { drawBoldTextInBrightColors, scrollback, wordSeparator } = behavior;
  return {
    ...shape,
    ...{ drawBoldTextInBrightColors, scrollback, wordSeparator },
    // Without quotes, a font's name can't begin with a digit. A list of names has its own quotes.
    fontFamily: `${/[,'"]/.test(fontFamily) ? fontFamily : `"${fontFamily}"`}, monospace`,
    theme: buildTheme(scheme, colorScheme.backgroundOverrides[scheme.id]),
  };
}

/** The user's own background replaces the scheme's. */
function buildTheme(scheme: ColorScheme, ownBackground?: string): ITheme {
  const { ansi, background, cursorAccent, selectionForeground, foreground, cursor, selectionBackground } = scheme;
  return {
    ...{ foreground, cursor, selectionBackground },
    background: ownBackground ?? background,
    ...(cursorAccent && { cursorAccent: ownBackground ?? cursorAccent }),
    ...(selectionForeground && { selectionForeground }),
    ...Object.fromEntries(ANSI_COLORS.map((name, index) => [name, ansi[index]])),
  };
}
