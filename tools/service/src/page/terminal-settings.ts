import type { ITerminalOptions, ITheme } from "@xterm/xterm";

/** What terminals take from the desktop client's settings. */
export interface TerminalSettingsState {
  effectiveColorScheme: ColorScheme;
  settings: {
    terminal: {
      appearance: {
        cursorBlink: boolean;
        cursorStyle: "bar" | "block" | "underline";
        fontFamily: string;
        fontSize: number;
        fontWeight: number;
        fontWeightBold: number;
        letterSpacing: number;
        lineHeight: number;
        minimumContrastRatio: number;
      };
      colorScheme: { backgroundOverrides: Record<string, string> };
      behavior: TerminalBehavior;
    };
  };
}

export interface TerminalBehavior {
  bell: {
    audible: boolean;
    visual: boolean;
    visualOnlyWhenAudibleBellDisabled: boolean;
    requestAppAttention: boolean;
  };
  copyOnSelect: boolean;
  drawBoldTextInBrightColors: boolean;
  scrollback: number;
  wordSeparator: string;
}

interface ColorScheme {
  id: string;
  ansi: string[];
  background: string;
  foreground: string;
  cursor: string;
  cursorAccent: string | null;
  selectionBackground: string;
  selectionForeground: string | null;
}

const COLORS = ["black", "red", "green", "yellow", "blue", "magenta", "cyan", "white"];
const ANSI_COLORS = [...COLORS, ...COLORS.map((name) => `bright${name[0]!.toUpperCase()}${name.slice(1)}`)];

/** The terminal's options as the settings want them. */
export function buildTerminalOptions({
  effectiveColorScheme: scheme,
  settings: {
    terminal: { appearance, behavior, colorScheme },
  },
}: TerminalSettingsState): ITerminalOptions {
  const { fontFamily, ...shape } = appearance;
  const { drawBoldTextInBrightColors, scrollback, wordSeparator } = behavior;
  return {
    ...(shape as ITerminalOptions),
    ...{ drawBoldTextInBrightColors, scrollback, wordSeparator },
    // Quotes let a name begin with a digit; a list of names has its own.
    fontFamily: `${/[,'"]/.test(fontFamily) ? fontFamily : `"${fontFamily}"`}, monospace`,
    theme: buildTheme(scheme, colorScheme.backgroundOverrides[scheme.id]),
  };
}

/** The user's own background lies over the scheme's. */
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
