/*
 * Describes the terminal's settings and rebuilds them from a value of unknown shape, such as
 * parsed JSON. Each section is read field by field into a new object with a default for each
 * field, so unknown keys are dropped and missing sections are filled in. The platform matters only
 * for the default font.
 */
import { readBoolean, readChoice, readNumber, readRecord, readText } from "@orvane/forgebay-core/read-value";
import { BUILTIN_COLOR_SCHEME_IDS, DEFAULT_DARK_SCHEME_ID, DEFAULT_LIGHT_SCHEME_ID } from "./color-schemes.ts";

export interface DesktopTerminalSettings {
  appearance: {
    fontFamily: string;
    fontSize: number;
    fontWeight: number;
    fontWeightBold: number;
    letterSpacing: number;
    lineHeight: number;
    cursorStyle: "block" | "bar" | "underline";
    cursorBlink: boolean;
    minimumContrastRatio: number;
  };
  colorScheme: {
    /** "app" follows the app's theme. */
    mode: "app" | "dark" | "light";
    darkSchemeId: string;
    lightSchemeId: string;
    /** The backgrounds that replace the schemes' own, by scheme id. */
    backgroundOverrides: Record<string, string>;
  };
  behavior: {
    scrollback: number;
    drawBoldTextInBrightColors: boolean;
    copyOnSelect: boolean;
    wordSeparator: string;
    bell: {
      audible: boolean;
      visual: boolean;
      visualOnlyWhenAudibleBellDisabled: boolean;
      requestAppAttention: boolean;
    };
  };
}

/**
 * Platforms without an entry, such as Linux, get Liberation Mono in size 14 from
 * `normalizeAppearance`.
 */
const DEFAULT_FONTS: Partial<Record<NodeJS.Platform, { family: string; size: number }>> = {
  darwin: { family: "Menlo", size: 12 },
  win32: { family: "Consolas", size: 14 },
};

export function normalizeTerminalSettings(value: unknown, platform: NodeJS.Platform): DesktopTerminalSettings {
  const terminal = readRecord(value);
  return {
    appearance: normalizeAppearance(terminal.appearance, platform),
    colorScheme: normalizeColorScheme(terminal.colorScheme),
    behavior: normalizeBehavior(terminal.behavior),
  };
}

function normalizeAppearance(value: unknown, platform: NodeJS.Platform): DesktopTerminalSettings["appearance"] {
  const appearance = readRecord(value);
  const font = DEFAULT_FONTS[platform] ?? { family: "Liberation Mono", size: 14 };
  // An empty font name also gives the platform's font, because `||` is used and not `??`. The
  // numbers after each field are its limits, followed by its default.
  return {
    fontFamily: readText(appearance.fontFamily) || font.family,
    fontSize: readNumber(appearance.fontSize, 6, 72, font.size),
    fontWeight: readFontWeight(appearance.fontWeight, 400),
    fontWeightBold: readFontWeight(appearance.fontWeightBold, 700),
    letterSpacing: readNumber(appearance.letterSpacing, -2, 8, 0),
    lineHeight: readNumber(appearance.lineHeight, 1, 3, 1),
    cursorStyle: readChoice(appearance.cursorStyle, ["block", "bar", "underline"], "block"),
    cursorBlink: readBoolean(appearance.cursorBlink, true),
    minimumContrastRatio: readNumber(appearance.minimumContrastRatio, 1, 21, 4.5),
  };
}

function normalizeColorScheme(value: unknown): DesktopTerminalSettings["colorScheme"] {
  const colorScheme = readRecord(value);
  // Both scheme fields accept the same list, so a light scheme can be chosen for dark mode and the
  // other way round.
  const schemeIds = [...BUILTIN_COLOR_SCHEME_IDS];
  // An override's colour is put in lower case before it is checked: "#ABCDEF" is kept as
  // "#abcdef". Short forms such as "#abc", colour names and entries for schemes that aren't built
  // in are dropped one by one, without affecting the other overrides.
  return {
    mode: readChoice(colorScheme.mode, ["app", "dark", "light"], "app"),
    darkSchemeId: readChoice(colorScheme.darkSchemeId, schemeIds, DEFAULT_DARK_SCHEME_ID),
    lightSchemeId: readChoice(colorScheme.lightSchemeId, schemeIds, DEFAULT_LIGHT_SCHEME_ID),
    backgroundOverrides: Object.fromEntries(
      Object.entries(readRecord(colorScheme.backgroundOverrides))
        .map(([schemeId, color]) => [schemeId, readText(color).toLowerCase()] as const)
        .filter(([schemeId, color]) => BUILTIN_COLOR_SCHEME_IDS.has(schemeId) && /^#[0-9a-f]{6}$/.test(color)),
    ),
  };
}

function normalizeBehavior(value: unknown): DesktopTerminalSettings["behavior"] {
  const behavior = readRecord(value);
  const bell = readRecord(behavior.bell);
  // Taken as it is, since spaces are meaningful here. Anything but a non-empty string gives the
  // default separators.
  const { wordSeparator } = behavior;
  // The scrollback is a number of lines, so fractions are rounded: 2500.4 becomes 2500. Both
  // limits are whole numbers, so rounding can't leave the range.
  return {
    scrollback: Math.round(readNumber(behavior.scrollback, 1000, 100_000, 10_000)),
    drawBoldTextInBrightColors: readBoolean(behavior.drawBoldTextInBrightColors, true),
    copyOnSelect: readBoolean(behavior.copyOnSelect, false),
    wordSeparator: typeof wordSeparator === "string" && wordSeparator ? wordSeparator : " ()[]{}'\"",
    bell: {
      audible: readBoolean(bell.audible, true),
      visual: readBoolean(bell.visual, true),
      visualOnlyWhenAudibleBellDisabled: readBoolean(bell.visualOnlyWhenAudibleBellDisabled, true),
      requestAppAttention: readBoolean(bell.requestAppAttention, true),
    },
  };
}

function readFontWeight(value: unknown, fallback: number): number {
  // Rounds to the nearest hundred: 449 gives 400, and 450 gives 500. The limits are multiples of
  // 100 themselves, so the result stays between 100 and 900.
  return Math.round(readNumber(value, 100, 900, fallback) / 100) * 100;
}
