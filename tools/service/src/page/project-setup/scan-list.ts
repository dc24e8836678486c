/*
 * Lists the scans with their state and at most one button each. The text and the button both
 * follow from the row's status, but being left out overrides the status in the text. Counts come
 * from the review's sections, not from the scans' rows. Which buttons can be used depends on
 * whether scans are running or the actions are still waiting.
 */
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { LocalPrepScanRow } from "@orvane/init-prep/state/local-prep-state";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";
import { isInterrupted, type ScanActions } from "./create-scan-actions.ts";

/**
 * The title also names the row's button for screen readers. The subject shows only while the scan
 * is queued.
 */
const SCANS: Record<DesktopInitScanCategory, [title: string, subject: string]> = {
  env_and_secrets: ["Env files and secrets", "Settings and keys that the programs need and git ignores"],
  external_config: ["Tools and settings", "What the project expects of a computer, such as a registry to install from"],
  extra_artifacts: ["Other files", "Data and other files that are needed but aren't in git"],
  databases: ["Databases", "Those on this computer that can be copied"],
  services: ["Programs", "How the app starts, and which other programs it needs"],
};

/** Not "Nothing found": there may be env files that git doesn't ignore. The review lists them with other new files. */
export const NO_ENV_FILES = "Nothing that git ignores";

/** The five scans, each with what it does, and what the person can do about it. */
export function scanList(
  { phase, scanState, setupReviewState }: DesktopLocalPrepSnapshot,
  actions: ScanActions,
): Child {
  const isRunning = phase === "local_scan_running";
  // Waiting blocks the buttons only while no scan runs, so that Stop stays usable during the
  // scans.
  const disabled = !isRunning && actions.isWaiting();
  return el(
    "ul",
    { class: "scans" },
    Object.values(scanState).map((row) =>
      el(
        "li",
        { class: `scan ${row.skippedAt ? "skipped" : row.status}`, "data-key": row.category },
        el("i"),
        el("strong", {}, SCANS[row.category][0]),
        el("small", { role: "status" }, describe(row)),
        control(row),
      ),
    ),
  );

  function describe({ category, error, latestMessage, skippedAt, status }: LocalPrepScanRow): Child {
    if (skippedAt) return "Left out";
    switch (status) {
      case "queued":
        return SCANS[category][1];
      case "running":
      case "rescanning":
        if (actions.isStopping(category)) return "Stopping…";
        return latestMessage ? showName(latestMessage) : "Looking…";
      case "failed":
        return error ? showName(error.userMessage ?? error.message) : "It failed";
      case "reviewable": {
        // A category can fill several sections, so their findings are added up: sections with 2
        // and 3 give "5 found". Without a review the sum is 0.
        const sections = setupReviewState?.sections.filter(({ scanCategory }) => scanCategory === category) ?? [];
        const count = sections.reduce((sum, { items }) => sum + items.length, 0);
        if (count > 0) return `${count} found`;
        return category === "env_and_secrets" ? NO_ENV_FILES : "Nothing found";
      }
    }
  }

  // The order of the checks matters: running and failed scans are dealt with first, then the
  // others lose their button while scans run. A scan that is done gets none.
  function control(row: LocalPrepScanRow): Child {
    const { category, skippedAt, status } = row;
    const name = SCANS[category][0];
    // Leaving out is exempt from the block. This compares the functions themselves, so pass the
    // action as it is: wrapped in another function, it would be disabled like the rest.
    const button = (text: string, act: (category: DesktopInitScanCategory) => unknown) =>
      el(
        "button",
        {
          class: "plain",
          "aria-label": `${text}: ${name}`,
          disabled: disabled && act !== actions.leaveOut,
          onclick: () => act(category),
        },
        text,
      );
    if (status === "running" || status === "rescanning") {
      // Once stopping has been asked for, the button goes away and the text says "Stopping…".
      return !actions.isStopping(category) && button("Stop", actions.stop);
    }
    // While other scans run, a failed one can be tried again only if it counts as interrupted.
    if (status === "failed") return (!isRunning || isInterrupted(row)) && button("Try again", actions.tryAgain);
    if (isRunning) return null;
    if (skippedAt) return button("Scan", actions.scan);
    return status === "queued" && button("Leave out", actions.leaveOut);
  }
}
