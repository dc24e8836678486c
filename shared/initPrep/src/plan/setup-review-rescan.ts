/*
 * Checks requests to scan again, which arrive as unknown values, and brings them into one shape. A
 * rescan carries the person's feedback and names its own sections and scans. A retry names only
 * scans, and its sections are derived from them. Names that the contract doesn't know are dropped
 * silently, and a request left without targets throws.
 */
import {
  DESKTOP_INIT_SCAN_CATEGORIES,
  DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION,
  DESKTOP_INIT_SETUP_REVIEW_SECTIONS,
  type DesktopInitScanCategory,
  type DesktopInitSetupReviewSection,
} from "@orvane/forgebay-core/init-contract/scans";
import { asRecord, readText } from "@orvane/forgebay-core/read-value";

/** The person's request to scan again. The sections and the scans needn't match. */
export interface SetupReviewRescan {
  /**
   * Taken from the request as it is and not compared with the number of sections; a retry always
   * has "section".
   */
  scope: "global" | "section";
  /** The sections of the review into which the scans' findings go. */
  sections: DesktopInitSetupReviewSection[];
  scanCategories: DesktopInitScanCategory[];
  /** The person's comment on the earlier findings. Empty when scans are only repeated. */
  feedback: string;
}

/**
 * Sections and scans are picked independently, so a request may name a section that none of its
 * scans feeds. Since unknown names are dropped first, a request with nothing but unknown names
 * fails like an empty one.
 */
export function normalizeSetupReviewRescanRequest(value: unknown): SetupReviewRescan {
  const request = asRecord(value);
  if (!request) throw new Error("Invalid desktop setup review rescan request.");
  const { scope } = request;
  if (scope !== "global" && scope !== "section") throw new Error("Invalid desktop setup review rescan scope.");
  const sections = pickNamed(request.sections, DESKTOP_INIT_SETUP_REVIEW_SECTIONS);
  const scanCategories = pickNamed(request.scanCategories, DESKTOP_INIT_SCAN_CATEGORIES);
  const feedback = readText(request.feedback);
  if (sections.length === 0 || scanCategories.length === 0 || !feedback) {
    throw new Error("Desktop setup review rescan requires feedback and targets.");
  }
  return { scope, sections, scanCategories, feedback };
}

/**
 * Needs no feedback and ignores any scope, sections or feedback in the request, since only the
 * scans decide what is repeated.
 */
export function normalizeSetupReviewRetryFailedScansRequest(value: unknown): SetupReviewRescan {
  const request = asRecord(value);
  if (!request) throw new Error("Invalid desktop setup review retry request.");
  const scanCategories = pickNamed(request.scanCategories, DESKTOP_INIT_SCAN_CATEGORIES);
  if (scanCategories.length === 0) throw new Error("Desktop setup review retry requires scan targets.");
  const sections = getSetupReviewSectionsForScanCategories(scanCategories);
  return { scope: "section", sections, scanCategories, feedback: "" };
}

/**
 * Looks up the contract's map from section to scan in reverse. A scan that feeds several sections
 * brings in all of them, in the contract's order; an empty list of categories gives no sections.
 */
export function getSetupReviewSectionsForScanCategories(
  categories: readonly DesktopInitScanCategory[],
): DesktopInitSetupReviewSection[] {
  return DESKTOP_INIT_SETUP_REVIEW_SECTIONS.filter((section) =>
    categories.includes(DESKTOP_INIT_SCAN_CATEGORY_BY_SECTION[section]),
  );
}

/** Picks the known names, each once, in the contract's order. */
function pickNamed<Name extends string>(value: unknown, known: readonly Name[]): Name[] {
  // Filtering the known names, not the given ones, removes repeats and sets the order: with a, b
  // and c known, ["c", "x", "a", "c"] gives ["a", "c"]. Anything but an array counts as empty.
  return Array.isArray(value) ? known.filter((name) => value.includes(name)) : [];
}
