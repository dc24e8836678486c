import type { ITerminalOptions, ITheme } from "@xterm/xterm";
import type { TerminalColorScheme } from "../settings/color-schemes.ts";
import type { DesktopTerminalSettings } from "../settings/desktop-settings.ts";

const ANSI_THEME_KEYS = [
  "black",
  "red",
  "green",
  "yellow",
  "blue",
  "magenta",
  "cyan",
  "white",
  "brightBlack",
  "brightRed",
  "brightGreen",
  "brightYellow",
  "brightBlue",
  "brightMagenta",
  "brightCyan",
  "brightWhite",
] as const;

/** Options for the terminal in a preview, from the settings that the user is editing. */
export function buildPreviewTerminalOptions(
  scheme: TerminalColorScheme,
  { appearance, behavior }: DesktopTerminalSettings,
): ITerminalOptions {
  return {
    cursorBlink: appearance.cursorBlink,
    // The preview never has the focus, and would otherwise draw every cursor shape as an outline.
    cursorInactiveStyle: appearance.cursorStyle,
    cursorStyle: appearance.cursorStyle,
    disableStdin: true,
    drawBoldTextInBrightColors: behavior.drawBoldTextInBrightColors,
    fontFamily: withFallback(appearance.fontFamily),
    fontSize: appearance.fontSize,
    fontWeight: appearance.fontWeight as ITerminalOptions["fontWeight"],
    fontWeightBold: appearance.fontWeightBold as ITerminalOptions["fontWeightBold"],
    letterSpacing: appearance.letterSpacing,
    lineHeight: appearance.lineHeight,
    minimumContrastRatio: appearance.minimumContrastRatio,
    scrollback: 0,
    theme: buildPreviewTheme(scheme),
    wordSeparator: behavior.wordSeparator,
  };
}

/** Applies the user's own background to the scheme; the character under the cursor gets the same colour. */
export function withSchemeBackgroundOverride(
  scheme: TerminalColorScheme,
  overrides: Readonly<Record<string, string>>,
): TerminalColorScheme {
  const background = overrides[scheme.id] ?? scheme.background;
  const isChanged = background !== scheme.background;
  return { ...scheme, background, cursorAccent: scheme.cursorAccent && isChanged ? background : scheme.cursorAccent };
}

function buildPreviewTheme(scheme: TerminalColorScheme): ITheme {
  return {
    foreground: scheme.foreground,
    background: scheme.background,
    cursor: scheme.cursor,
    selectionBackground: scheme.selectionBackground,
    ...(scheme.cursorAccent && { cursorAccent: scheme.cursorAccent }),
    ...(scheme.selectionForeground && { selectionForeground: scheme.selectionForeground }),
    ...Object.fromEntries(ANSI_THEME_KEYS.map((key, index) => [key, scheme.ansi[index]])),
  };
}

/** Adds a fallback: the selected font may be missing on this computer. Quotes allow names that begin with a digit. */
function withFallback(fontFamily: string): string {
  return `${/[,'"]/.test(fontFamily) ? fontFamily : `"${fontFamily}"`}, monospace`;
}
