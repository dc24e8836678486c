/*
 * Turns a category's prompt text and the facts of one run into the full prompt for an agent. The
 * layout section says which paths belong to the project, the focus section whether the agent may
 * look beyond them, and a feedback section follows only when there is something to correct. The
 * helpers return arrays of lines, which the exported function joins, so no state is kept between
 * calls.
 */
import type { DesktopInitScanCategory, DesktopInitScanFocus } from "@orvane/forgebay-core/init-contract/scans";

export interface ScanProjectLayout {
  /**
   * Ignored for a single repository; otherwise at least one path must be left after trimming.
   */
  projectRepoRelPaths: readonly string[];
  /** Whether the project is a single repository, with the project's folder as its root. */
  projectRootIsGitRepo: boolean;
  /**
   * Files or folders beside the repositories that also count as part of the project. May be empty.
   */
  selectedProjectRootEntryRelPaths: readonly string[];
}

export interface FocusedScanPromptInput extends ScanProjectLayout {
  category: DesktopInitScanCategory;
  /** The text of the category's prompt file. */
  promptBase: string;
  retryFeedback?: string | null;
  scanFocus: DesktopInitScanFocus;
}

/** Builds an agent's prompt for one run: the task, the project's layout, where to look, and what to do better. */
export function buildFocusedScanPrompt({
  category,
  promptBase,
  retryFeedback,
  scanFocus,
  ...layout
}: FocusedScanPromptInput): string {
  // Feedback that is missing, null or blank becomes falsy here, which leaves out the whole
  // feedback section below.
  const feedback = retryFeedback?.trim();
  return [
    promptBase,
    "",
    "Desktop project layout:",
    ...buildProjectLayoutInstructions(layout),
    "",
    "Desktop setup scan focus:",
    ...buildScanFocusInstructions(category, scanFocus),
    "",
    "The scan focus instructions above override any broader optional search examples in this category prompt.",
    ...(feedback ? ["", "Retry feedback:", feedback, "", "Re-run the scan and return corrected JSON."] : []),
  ].join("\n");
}

function buildProjectLayoutInstructions({
  projectRepoRelPaths,
  projectRootIsGitRepo,
  selectedProjectRootEntryRelPaths,
}: ScanProjectLayout): string[] {
  // Returns before the paths are looked at, so a single repository needs no selected paths.
  if (projectRootIsGitRepo) {
    return [
      "Project layout for this run: Single Git repository.",
      'The scan working directory (".") is the selected project repository.',
    ];
  }
  const repoPaths = tidyPaths(projectRepoRelPaths);
  // Without this, the prompt would tell the agent to inspect only the listed paths and then list
  // none.
  if (!repoPaths.length) throw new Error("Desktop multi-repository setup scans require selected repository paths.");
  const rootEntries = tidyPaths(selectedProjectRootEntryRelPaths);
  return [
    "Project layout for this run: Multi-repository project root.",
    'The scan working directory (".") is intentionally not a Git repository. This is a valid project layout, not an ambiguous repository root.',
    "Do not set scanFullyCompleted to false merely because the working directory has no root .git directory or root package manifest.",
    `Selected repository paths relative to the working directory: ${JSON.stringify(repoPaths)}`,
    `Selected additional project-root entries relative to the working directory: ${JSON.stringify(rootEntries)}`,
    "Inspect the listed repositories and additional project-root entries when they are relevant to this scan. Treat only those listed paths as selected project evidence; do not inspect unlisted sibling directories as part of the project.",
    "After the selected paths have been inspected, an empty result can still be a complete scan.",
  ];
}

/**
 * Trims before removing duplicates, so " api " and "api" count as one. [" api ", "web", "api", "
 * "] becomes ["api", "web"], in the order of first appearance.
 */
function tidyPaths(paths: readonly string[]): string[] {
  return [...new Set(paths.map((path) => path.trim()))].filter(Boolean);
}

/** What these scans look for is often outside the project. */
const LOCAL_CONFIG_FOCUSED_CATEGORIES: readonly DesktopInitScanCategory[] = ["external_config", "databases"];

function buildScanFocusInstructions(category: DesktopInitScanCategory, focus: DesktopInitScanFocus): string[] {
  // Comes before the check of the category, so the user's limit wins: "databases" with
  // "project_only" stays inside the project.
  if (focus === "project_only") {
    return [
      "Scan focus for this run: Project only.",
      "Inspect the project folder and repo-local evidence only. Do not inspect, list, stat, read, or recurse into files outside the project folder for this run. If the category prompt below mentions optional home-directory or local-config checks, skip those checks for this run.",
    ];
  }
  if (LOCAL_CONFIG_FOCUSED_CATEGORIES.includes(category)) {
    return [
      "Scan focus for this run: Project + local config.",
      "Start from project evidence. When that evidence justifies it, inspect specific high-signal local config files outside the project folder, such as package-manager config or local database credential files. Keep those checks narrow and do not browse personal folders.",
    ];
  }
  // Reached by the other categories, such as "services", even when the focus is
  // "project_with_local_config".
  return [
    "Scan focus for this run: Project folder.",
    "Inspect project files and repo-local evidence only. Do not inspect, list, stat, read, or recurse into files outside the project folder for this run.",
  ];
}
