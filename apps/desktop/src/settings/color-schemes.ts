/** Colours are "#" and six hexadecimal digits in lower case; a selection may carry an alpha channel. */
export interface TerminalColorScheme {
  /**
   * Settings refer to a scheme by this id and the lookup compares it exactly, so "Tango-Light"
   * does not find "tango-light". Of two equal ids, only the first would be found.
   */
  id: string;
  name: string;
  description: string;
  foreground: string;
  background: string;
  cursor: string;
  /** The colour of the character under a block cursor. Null lets the terminal choose, as with `selectionForeground`. */
  cursorAccent: string | null;
  /**
   * With eight digits, the last two are the alpha: "#b5d5ff55" has 0x55, or 85 of 255, so about
   * two thirds of what lies beneath shows through. Six digits are opaque.
   */
  selectionBackground: string;
  selectionForeground: string | null;
  /** Black, red, green, yellow, blue, magenta, cyan, white, then their bright variants. */
  ansi: string[];
}

/**
 * The list's first entry has this id, and the lookup falls back to that entry. Settings store such
 * ids, so changing one leaves saved choices without a match.
 */
export const DEFAULT_DARK_SCHEME_ID = "vivir-default-dark";
export const DEFAULT_LIGHT_SCHEME_ID = "vivir-default-light";

/**
 * Both Solarized schemes hold this one array, so an edit here changes both. The call can stand
 * above `palette` because function declarations are hoisted; a const arrow function down there
 * would throw while the module loads.
 */
const SOLARIZED_ANSI = palette(
  "#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5",
  "#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3",
);
const TANGO_ANSI = palette(
  "#000000 #cc0000 #4e9a06 #c4a000 #3465a4 #75507b #06989a #d3d7cf",
  "#555753 #ef2929 #8ae234 #fce94f #729fcf #ad7fa8 #34e2e2 #eeeeec",
);

/** In the order in which pickers list them. The dark and the light preset can each be any of them. */
export const BUILTIN_COLOR_SCHEMES: readonly Readonly<TerminalColorScheme>[] = [
  {
    id: DEFAULT_DARK_SCHEME_ID,
    name: "Default Dark",
    description: "iTerm-style dark palette with a matched black background and readable blue.",
    foreground: "#bbbbbb",
    background: "#09090b",
    cursor: "#bbbbbb",
    cursorAccent: "#ffffff",
    selectionBackground: "#b5d5ff55",
    selectionForeground: "#000000",
    ansi: palette(
      "#09090b #bb0000 #00bb00 #bbbb00 #5da9f6 #bb00bb #00bbbb #bbbbbb",
      "#555555 #ff5555 #55ff55 #ffff55 #82b8ff #ff55ff #55ffff #ffffff",
    ),
  },
  {
    id: "pastel-dark",
    name: "Pastel Dark",
    description: "Soft dark palette with pastel ANSI colors",
    foreground: "#cacaca",
    background: "#09090b",
    cursor: "#bbbbbb",
    cursorAccent: null,
    selectionBackground: "#88888888",
    selectionForeground: null,
    ansi: palette(
      "#000000 #f0979b #a6d6a1 #ecd89f #5da9f6 #d3a6e8 #93d8d3 #cacaca",
      "#74747e #f7b9bb #c2e7bd #f5e8c0 #98c8fb #e5c8f3 #b9e9e6 #ffffff",
    ),
  },
  {
    id: "solarized-dark",
    name: "Solarized Dark",
    description: "Muted low-glare palette based on iTerm Solarized Dark",
    foreground: "#839496",
    background: "#002b36",
    cursor: "#839496",
    cursorAccent: "#073642",
    selectionBackground: "#073642",
    selectionForeground: "#93a1a1",
    ansi: SOLARIZED_ANSI,
  },
  {
    id: "tango-dark",
    name: "Tango Dark",
    description: "Classic Linux-style dark palette from iTerm Tango Dark",
    foreground: "#ffffff",
    background: "#000000",
    cursor: "#ffffff",
    cursorAccent: "#000000",
    selectionBackground: "#b5d5ff",
    selectionForeground: "#000000",
    ansi: TANGO_ANSI,
  },
  {
    id: DEFAULT_LIGHT_SCHEME_ID,
    name: "Default Light",
    description: "Balanced light palette",
    foreground: "#4d4d4c",
    background: "#ffffff",
    cursor: "#4d4d4c",
    cursorAccent: null,
    selectionBackground: "#d7d4f0",
    selectionForeground: null,
    ansi: palette(
      "#000000 #c82829 #718c00 #eab700 #4271ae #8959a8 #3e999f #ffffff",
      "#000000 #c82829 #718c00 #eab700 #4271ae #8959a8 #3e999f #ffffff",
    ),
  },
  {
    id: "solarized-light",
    name: "Solarized Light",
    description: "Muted paper-like palette based on iTerm Solarized Light",
    foreground: "#657b83",
    background: "#fdf6e3",
    cursor: "#657b83",
    cursorAccent: "#eee8d5",
    selectionBackground: "#eee8d5",
    selectionForeground: "#586e75",
    ansi: SOLARIZED_ANSI,
  },
  {
    id: "tango-light",
    name: "Tango Light",
    description: "Classic Linux-style light palette from iTerm Tango Light",
    foreground: "#000000",
    background: "#ffffff",
    cursor: "#000000",
    cursorAccent: "#ffffff",
    selectionBackground: "#b5d5ff",
    selectionForeground: "#000000",
    ansi: TANGO_ANSI,
  },
  {
    id: "high-contrast-dark",
    name: "High Contrast Dark",
    description: "Very high contrast for low-glare readability",
    foreground: "#f8fafc",
    background: "#020617",
    cursor: "#f8fafc",
    cursorAccent: "#020617",
    selectionBackground: "#1d4ed8",
    selectionForeground: "#f8fafc",
    ansi: palette(
      "#020617 #f87171 #4ade80 #facc15 #60a5fa #e879f9 #22d3ee #e2e8f0",
      "#94a3b8 #fca5a5 #86efac #fde047 #93c5fd #f0abfc #67e8f9 #ffffff",
    ),
  },
  {
    id: "high-contrast-light",
    name: "High Contrast Light",
    description: "Bright paper-like theme with strong ANSI separation",
    foreground: "#0f172a",
    background: "#ffffff",
    cursor: "#0f172a",
    cursorAccent: "#ffffff",
    selectionBackground: "#bfdbfe",
    selectionForeground: "#0f172a",
    ansi: palette(
      "#0f172a #b91c1c #15803d #a16207 #1d4ed8 #a21caf #0e7490 #cbd5e1",
      "#475569 #dc2626 #047857 #b45309 #2563eb #c026d3 #0369a1 #ffffff",
    ),
  },
];

/**
 * Derived from the list, so a new scheme needs no second entry here. It has to stay below the
 * list, which is read as the module loads.
 */
export const BUILTIN_COLOR_SCHEME_IDS: ReadonlySet<string> = new Set(BUILTIN_COLOR_SCHEMES.map(({ id }) => id));

/** Gives copies: pages and callers may change what they receive. */
export function listDesktopColorSchemes(): TerminalColorScheme[] {
  // The copy has to be deep because each scheme holds an `ansi` array, which a spread would still
  // share with the built-in one. The cast only removes the readonly types.
  return structuredClone(BUILTIN_COLOR_SCHEMES) as TerminalColorScheme[];
}

export function getDesktopColorSchemeById(id: string): TerminalColorScheme {
  // An unknown id gives the first scheme, Default Dark, even where a light one was wanted. The
  // list is cloned a second time only then, and the assertion holds while the list has an entry.
  return listDesktopColorSchemes().find((scheme) => scheme.id === id) ?? listDesktopColorSchemes()[0]!;
}

/**
 * Puts the normal colours at 0 to 7 and the bright ones at 8 to 15, as ANSI numbers them: ESC[92m,
 * bright green, takes entry 8 + 2 = 10. Each string needs eight colours with single spaces between
 * them, as a double space would add an empty entry.
 */
function palette(normal: string, bright: string): string[] {
  return [...normal.split(" "), ...bright.split(" ")];
}
