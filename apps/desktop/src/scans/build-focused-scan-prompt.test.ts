/*
 * Checks the text of the prompt that an agent gets: the order of its sections, the tidied paths,
 * which categories may look outside the project, and the refusal of an empty selection. Each test
 * changes a few fields of one shared input.
 */
import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import { expect, test } from "vitest";
import { buildFocusedScanPrompt, type FocusedScanPromptInput } from "./build-focused-scan-prompt.ts";

/**
 * The paths are untidy on purpose: trimming, dropping the repeated "api" and removing the blank
 * one must leave ["api","web"].
 */
const input: FocusedScanPromptInput = {
  category: "services",
  promptBase: "Find the services.\n",
  projectRepoRelPaths: [" api ", "web", "api", " "],
  projectRootIsGitRepo: false,
  selectedProjectRootEntryRelPaths: [],
  scanFocus: "project_with_local_config",
};

test("tells an agent its task, the layout, where to look and what to do better", () => {
  // The three line breaks before the layout are the one that ends `promptBase`, the one from
  // joining, and the empty line between sections.
  const prompt = buildFocusedScanPrompt({ ...input, retryFeedback: " The worker is missing.\n" });
  expect(
    prompt.startsWith("Find the services.\n\n\nDesktop project layout:\nProject layout for this run: Multi-"),
  ).toBe(true);
  expect(prompt).toContain('\nSelected repository paths relative to the working directory: ["api","web"]\n');
  expect(prompt).toContain("\nSelected additional project-root entries relative to the working directory: []\n");
  expect(prompt).toMatch(
    /category prompt\.\n\nRetry feedback:\nThe worker is missing\.\n\nRe-run the scan and return corrected JSON\.$/,
  );
  // Feedback of spaces counts as none, so the prompt must end with the sentence about the scan
  // focus.
  const plain = buildFocusedScanPrompt({ ...input, projectRootIsGitRepo: true, retryFeedback: "  " });
  expect(plain).toContain('Single Git repository.\nThe scan working directory (".") is the selected');
  expect(plain).toMatch(/broader optional search examples in this category prompt\.$/);
});

test("lets only some scans look outside the project, and none when the user limits them to it", () => {
  const looksOutside = (scanFocus: FocusedScanPromptInput["scanFocus"]) =>
    DESKTOP_INIT_SCAN_CATEGORIES.filter((category) =>
      buildFocusedScanPrompt({ ...input, category, scanFocus }).includes("Project + local config."),
    );
  expect(looksOutside("project_with_local_config")).toEqual(["external_config", "databases"]);
  expect(looksOutside("project_only")).toEqual([]);
});

test("refuses a project of several repositories if none is selected", () => {
  // A blank path is trimmed away, which leaves no repository.
  expect(() => buildFocusedScanPrompt({ ...input, projectRepoRelPaths: [" "] })).toThrow(
    "Desktop multi-repository setup scans require selected repository paths.",
  );
});
