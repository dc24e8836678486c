/*
 * Draws one section of the review: its count, its scan's state and a row for each finding. Ticks
 * go to the review choices, edits to the file actions, and scan buttons to the scan actions;
 * nothing is kept here. Each drawing reads the choices and the edited file afresh, and the
 * snapshot supplies the rest. A finding leads back to its file through its index in the setup
 * plan, so both must come from the same snapshot.
 */
import type { DesktopInitSetupReviewSection } from "@orvane/forgebay-core/init-contract/scans";
import type { SetupReviewItem, SetupReviewSection } from "@orvane/init-prep/plan/setup-review-state";
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el, slots } from "../dom.ts";
import { showName } from "../show-name.ts";
import { travels } from "./approval.ts";
import type { FileActions } from "./create-file-actions.ts";
import type { ScanActions } from "./create-scan-actions.ts";
import { fileEditor } from "./file-editor.ts";
import { LOSES_EDITS, rescanForm } from "./rescan-form.ts";
import type { ReviewChoiceActions } from "./review-choices.ts";
import { NO_ENV_FILES } from "./scan-list.ts";

/**
 * Shown only above a section that has findings. The record's type requires a text for each section
 * name.
 */
const SUBJECTS: Record<DesktopInitSetupReviewSection, string> = {
  env_files: "Settings for the project's programs.",
  secret_files: "Keys and the like.",
  external_config: "What the project relies on outside its folder.",
  extra_artifacts: "Other files that aren't in git.",
  databases: "The machine gets a copy of what is in them.",
  app_entrypoints: "Commands that start the app.",
  services: "Programs that run beside the app.",
};

export interface ReviewActions {
  choices: ReviewChoiceActions;
  files: FileActions;
  scans: ScanActions;
}

/** One subject of the review, with what the scans have found for it. */
export function reviewSection(
  section: SetupReviewSection,
  { phase, scanState, setupReviewState }: DesktopLocalPrepSnapshot,
  { choices, files, scans }: ReviewActions,
): Child {
  const { errorMessage, items, scanCategory, section: name, status, title } = section;
  const decided = choices.read();
  // Looked up by scan category, not by section: sections that share a category share its message
  // and whether it was left out.
  const { latestMessage, skippedAt } = scanState[scanCategory];
  // True while any scan runs or the scan actions wait. It hides the ways to start another scan, in
  // this section as in the others.
  const isScanning = phase === "local_scan_running" || scans.isWaiting();
  // Concerns this section alone, and decides whether its progress and its Stop button show.
  const isOwnScanRunning = status === "running" || status === "rescanning";
  return el(
    "section",
    { class: "review-section", "data-key": name },
    el("header", { class: "list-title" }, el("h2", {}, title), el("small", {}, describeCount())),
    slots(
      !isScanning &&
        (skippedAt
          ? el("button", { class: "plain again", onclick: () => scans.scan(scanCategory) }, "Scan for it")
          : rescanForm({
              key: name,
              ...(name === "app_entrypoints" && { placeholder: "Start it with `make run`." }),
              label: "Scan again…",
              note: name === "env_files" || name === "external_config" ? LOSES_EDITS : undefined,
              // Names the section, whereas stopping and trying again name the scan category.
              onRescan: (feedback) => scans.rescanSection(name, feedback),
            })),
      items.length > 0 && el("p", { class: "quiet" }, SUBJECTS[name]),
      isOwnScanRunning &&
        el(
          "p",
          { class: "scan running", role: "status" },
          el("i"),
          showName(latestMessage ?? "Looking…"),
          el("button", { class: "plain", onclick: () => scans.stop(scanCategory) }, "Stop"),
        ),
      status === "failed" &&
        el(
          "p",
          { class: "scan failed", role: "status" },
          el("i"),
          showName(errorMessage ?? "The scan failed."),
          !isScanning && el("button", { class: "plain", onclick: () => scans.tryAgain(scanCategory) }, "Try again"),
        ),
      name === "app_entrypoints" &&
        items.length === 0 &&
        !isScanning &&
        !skippedAt &&
        el("p", {}, "Say how your app starts under “Scan again…”, in backticks: `make run`"),
    ),
    el(
      "ul",
      {},
      items.map((item) => el("li", { class: "review-item", "data-key": item.id }, entry(item))),
    ),
    name === "env_files" && el("button", { onclick: files.add }, "Add a file…"),
  );

  function describeCount(): string {
    // Counts what travels. With 5 findings of which 3 are ticked it gives "3 of 5", and with all
    // ticked just "5".
    const count = items.filter((item) => travels(item, decided)).length;
    if (items.length === 0) {
      // Comes before the status, so that a scan that was left out never reads as one that found
      // nothing.
      if (skippedAt) return "Left out";
      // While a scan is unfinished or has failed, an empty list proves nothing, so no count is
      // shown.
      if (status !== "reviewable" && status !== "approved") return "";
      return name === "env_files" ? NO_ENV_FILES : "Nothing found";
    }
    return count === items.length ? String(count) : `${count} of ${items.length}`;
  }

  // One finding's row. While its file is being edited, the form takes the place of the Edit
  // button; the other rows keep theirs.
  function entry(item: SetupReviewItem): Child {
    const file = findFile(item);
    const edited = files.readEdited();
    return [
      el(
        "label",
        { class: "choice" },
        el("input", {
          type: "checkbox",
          checked: travels(item, decided),
          // Passes on the new state of the box. Storing it also takes back an approval, as every
          // change of the choices does.
          onchange: (event: Event) => choices.choose(item, (event.target as HTMLInputElement).checked),
        }),
        showName(item.title),
        el("small", { class: "facts" }, describe(item)),
      ),
      file && edited?.id !== file.id && button("Edit", () => files.edit(file)),
      file?.isOwn && button("Remove", () => files.remove(file.id)),
      item.warning && el("small", { class: "warning" }, showName(item.warning)),
      file && edited?.id === file.id && fileEditor(edited, files),
    ];

    // The label for screen readers adds the finding's title, since many rows have a button with
    // the same verb.
    function button(verb: string, act: () => unknown): Child {
      return el("button", { class: "plain", "aria-label": `${verb} ${item.title}`, onclick: act }, verb);
    }
  }

  /** The machine's copy of the item's file; null if people can't edit it. */
  function findFile({ source, sourceIndex, title }: SetupReviewItem) {
    // There is a review whenever this runs, as the section being drawn is part of one.
    const { envFiles, externalConfigs } = setupReviewState!.setupPlan;
    // The index counts within the list that the source names, so it means nothing without checking
    // the source first.
    const envFile = source === "env_file" ? envFiles[sourceIndex] : null;
    // Only files whose source is "user" count as the person's own and get a Remove button. An env
    // file without an id ends up as null below, and so can't be edited.
    if (envFile?.id) return { id: envFile.id, title, isOwn: envFile.source === "user" };
    const startupFile = source === "external_config" && externalConfigs[sourceIndex]?.shellRc;
    return startupFile ? { id: startupFile.stagingId, title, isOwn: false } : null;
  }
}

/** Shows the first two lines, which matter most. All of them are in the tooltip. */
function describe({ detailLines, subtitle, title }: SetupReviewItem): Child {
  // Drops repeated and empty lines and those that equal the title. Subtitle "a" with details "a",
  // "b", "c" shows "a · b", and the tooltip has all three.
  const lines = [...new Set([subtitle, ...detailLines])].filter((line) => line && line !== title);
  return el("span", { title: lines.join("\n") }, showName(lines.slice(0, 2).join(" · ")));
}
