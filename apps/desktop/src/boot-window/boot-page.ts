/*
 * Builds the address of the local page shown while the main window waits, recognizes that address
 * again, and computes the delay before the next try. The inputs become a model in which every
 * field has a value, and the whole model goes into the query next to a marker. The check relies on
 * this marker and on the page's path, so both functions need the same `pagePath`.
 */
import { resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { WINDOW_TITLE } from "../foundation/app-identity.ts";

const BOOT_PAGE_MARKER = "desktop-main-window-boot";
const LONG_WAIT_FAILURES = 4;
const LONG_WAIT_DELAY_MS = 8_000;
const RETRY_BASE_MS = 1_000;
const RETRY_MOST_MS = 30_000;

/**
 * Without `longWaitHeading` the normal heading stays during a long wait. The other missing texts
 * become empty strings in the model.
 */
interface PhaseTexts {
  heading: string;
  longWaitHeading?: string;
  message?: string;
  retryLabel?: string;
}

const PHASES = {
  connecting: { heading: "Opening desktop app…" },
  retrying: { heading: "Retrying desktop app…", longWaitHeading: "Still opening desktop app…" },
  recovering: { heading: "Reconnecting desktop app…", longWaitHeading: "Still reconnecting desktop app…" },
  reloading: { heading: "Reloading Orvane…" },
  "reloading-slow": {
    heading: "Still reloading Orvane…",
    message: "Orvane is taking longer than expected.",
    retryLabel: "Reload",
  },
  "reloading-unreachable": {
    heading: "Can’t reach Orvane",
    message: "Check your internet connection.",
    retryLabel: "Retry now",
  },
  "other-site-unreachable": {
    heading: "Can’t reach the sign-in page",
    message: "Check your internet connection.",
    retryLabel: "Back to Orvane",
  },
} satisfies Record<string, PhaseTexts>;

export type BootPagePhase = keyof typeof PHASES;
export type ThemeMode = "dark" | "light";

/**
 * Phase and theme are plain strings here: an unknown phase counts as `connecting`, and a theme
 * other than "dark" as light.
 */
export interface BootPageInputs {
  phase?: string;
  failureCount?: number;
  nextRetryDelayMs?: number;
  themeMode?: string;
  windowTitle?: string;
}

/**
 * All fields are strings, so the model can be spread straight into `URLSearchParams`.
 */
export interface BootPageModel {
  phase: BootPagePhase;
  themeMode: ThemeMode;
  windowTitle: string;
  heading: string;
  message: string;
  retryLabel: string;
}

/** The address of the page that says what the window is waiting for. The page takes all its texts from the query. */
export function buildMainWindowBootPageUrl({ pagePath, ...inputs }: BootPageInputs & { pagePath: string }): string {
  const url = pathToFileURL(pagePath);
  url.search = new URLSearchParams({
    marker: BOOT_PAGE_MARKER,
    ...buildMainWindowBootPageModel(inputs),
  }).toString();
  return url.href;
}

export function buildMainWindowBootPageModel({
  phase,
  failureCount = 0,
  nextRetryDelayMs = 0,
  themeMode,
  windowTitle,
}: BootPageInputs): BootPageModel {
  const knownPhase = isPhase(phase) ? phase : "connecting";
  const texts: PhaseTexts = PHASES[knownPhase];
  // Either limit is enough: 4 failures, or a next try that is 8,000 ms away.
  const isLongWait = failureCount >= LONG_WAIT_FAILURES || nextRetryDelayMs >= LONG_WAIT_DELAY_MS;
  return {
    phase: knownPhase,
    themeMode: themeMode === "dark" ? "dark" : "light",
    windowTitle: windowTitle?.trim() ? windowTitle : WINDOW_TITLE,
    heading: (isLongWait && texts.longWaitHeading) || texts.heading,
    message: texts.message ?? "",
    retryLabel: texts.retryLabel ?? "",
  };
}

export function isMainWindowBootPageUrl(value: unknown, pagePath: string): boolean {
  if (typeof value !== "string") return false;
  try {
    const url = new URL(value);
    if (url.protocol !== "file:" || url.searchParams.get("marker") !== BOOT_PAGE_MARKER) return false;
    url.search = "";
    url.hash = "";
    // Both paths are decoded and resolved, so `%20` and `sub/../` don't prevent a match.
    return resolve(fileURLToPath(url)) === resolve(pagePath);
  } catch {
    // Text that isn't a valid URL ends up here.
    return false;
  }
}

/**
 * How long to wait before the next try: twice as long after every failure, up to a limit. Half of it is random, so that
 * many clients don't return at once after an outage.
 */
export function computeMainWindowRetryDelayMs(failureCount: number, random: () => number = Math.random): number {
  // NaN, infinite and negative counts are treated as one failure.
  const failures = Number.isFinite(failureCount) ? Math.max(1, Math.trunc(failureCount)) : 1;
  // Five failures give 16,000 ms; six would give 32,000 and are held at 30,000.
  const base = Math.min(RETRY_BASE_MS * 2 ** (failures - 1), RETRY_MOST_MS);
  const half = Math.floor(base / 2);
  // `random` must stay below 1. For 16,000 ms the result is 8,000 to 15,999.
  return half + Math.floor(random() * (base - half));
}

function isPhase(phase: string | undefined): phase is BootPagePhase {
  // With `in`, inherited names such as `toString` would count as phases.
  return phase !== undefined && Object.hasOwn(PHASES, phase);
}
