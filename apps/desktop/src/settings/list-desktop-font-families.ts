import { runProgram } from "@orvane/forgebay-core/run-program";
import { within } from "@orvane/forgebay-core/time-limit";

/** The families that are offered first, in this order, whether installed or not. */
const COMMON_MONO_FONT_FAMILIES = [
  "Menlo",
  "Monaco",
  "SF Mono",
  "SF NS Mono",
  "Consolas",
  "Cascadia Mono",
  "Cascadia Code",
  "JetBrains Mono",
  "Fira Code",
  "Berkeley Mono",
  "Iosevka",
  "IBM Plex Mono",
  "Source Code Pro",
  "Geist Mono",
  "Ubuntu Mono",
  "DejaVu Sans Mono",
  "Liberation Mono",
  "PT Mono",
  "Andale Mono",
  "Courier New",
];

const COMMON_RANKS = new Map(COMMON_MONO_FONT_FAMILIES.map((family, rank) => [family.toLowerCase(), rank]));
const MONOSPACE_NAME =
  /mono|code|console|courier|typewriter|fixed|menlo|monaco|inconsolata|iosevka|berkeley|meslo|cascadia|consolas|plex/i;
const EXCLUDED_NAME = /^lastresort|emoji|braille|bitmap/i;

const WINDOWS_FONT_SCRIPT = `
[Console]::OutputEncoding = [System.Text.Encoding]::UTF8
$names = foreach ($root in 'HKLM:', 'HKCU:') {
  $key = "$root\\SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\Fonts"
  if (Test-Path -LiteralPath $key) { (Get-Item -LiteralPath $key).GetValueNames() }
}
ConvertTo-Json -Compress -InputObject @($names)`;

/** How long a caller waits at most. */
const ANSWER_MS = 4_000;
/** The time limit for each program that lists fonts. `system_profiler` on macOS takes up to ten seconds. */
const LOOKUP_MS = 30_000;

let lookup: { found: string[]; answering: Promise<unknown> } | undefined;

/** The monospace families to choose from, looked up once per run. Fonts that are found late appear in later calls. */
export async function listDesktopFontFamilies(platform: NodeJS.Platform = process.platform): Promise<string[]> {
  lookup ??= startLookup(platform);
  await lookup.answering;
  return sortFontFamilies(lookup.found);
}

function startLookup(platform: NodeJS.Platform): NonNullable<typeof lookup> {
  const found: string[] = [];
  const looking = readSources(platform).map(async (source) => void found.push(...(await source)));
  return { found, answering: within(Promise.all(looking), ANSWER_MS) };
}

function sortFontFamilies(found: readonly string[]): string[] {
  const detected = found.map(cleanFontFamily).filter(isMonospaceFamily);
  const distinct = new Map<string, string>();
  // The first spelling of a name is kept, so the common ones go first.
  for (const family of [...COMMON_MONO_FONT_FAMILIES, ...detected]) {
    const key = family.toLowerCase();
    if (!distinct.has(key)) distinct.set(key, family);
  }
  return [...distinct.values()].sort(
    (left, right) => commonRank(left) - commonRank(right) || left.localeCompare(right),
  );
}

function readSources(platform: NodeJS.Platform): Promise<string[]>[] {
  if (platform === "win32") {
    return [run("powershell.exe", ["-NoProfile", "-Command", WINDOWS_FONT_SCRIPT], parseWindowsRegistryFontFamilies)];
  }
  const fontconfig = run("fc-list", [":spacing=mono", "family"], parseFcListFontFamilies);
  return platform === "darwin"
    ? [fontconfig, run("system_profiler", ["SPFontsDataType"], parseSystemProfilerFontFamilies)]
    : [fontconfig];
}

/** A source that is missing, fails or takes too long offers nothing. */
async function run(command: string, args: string[], parse: (output: string) => string[]): Promise<string[]> {
  try {
    const { exitCode, stdout } = await runProgram(command, args, { maxBuffer: 8 * 1024 * 1024, timeoutMs: LOOKUP_MS });
    return exitCode === 0 ? parse(stdout) : [];
  } catch {
    return [];
  }
}

/** Commas separate the names of one font; within a name, commas and hyphens have a backslash before them. */
function parseFcListFontFamilies(output: string): string[] {
  return output.split(/[\r\n]|(?<!\\),/).map((name) => name.replace(/\\(.)/g, "$1"));
}

function parseSystemProfilerFontFamilies(output: string): string[] {
  return Array.from(output.matchAll(/^[ \t]+Family:[ \t]+(.*)$/gm), ([, family]) => family!);
}

function parseWindowsRegistryFontFamilies(output: string): string[] {
  const names: unknown = JSON.parse(output);
  return [names].flat().filter((name) => typeof name === "string");
}

function cleanFontFamily(name: string): string {
  return name
    .trim()
    .replace(/^[.'"]+|(?<![.'"])[.'"]+$/g, "")
    .replace(/\((TrueType|OpenType|TrueType Collection)\)$/i, "")
    .trim();
}

function isMonospaceFamily(family: string): boolean {
  return !EXCLUDED_NAME.test(family) && (COMMON_RANKS.has(family.toLowerCase()) || MONOSPACE_NAME.test(family));
}

function commonRank(family: string): number {
  return COMMON_RANKS.get(family.toLowerCase()) ?? COMMON_RANKS.size;
}
