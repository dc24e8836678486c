/*
 * Puts the whole review together: a general part, the sections, the instructions for agents, and a
 * footer with the next step. The footer follows from the stored choices: without a valid approval
 * it offers to approve, and with one it leads on to the bundle. As changing a choice takes the
 * approval back, ticking a box or typing instructions returns the footer to its first form.
 */
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el } from "../dom.ts";
import { showName } from "../show-name.ts";
import { isApproved } from "./approval.ts";
import { hasBundle } from "./has-bundle.ts";
import { machineNotice } from "./machine-notice.ts";
import { LOSES_EDITS, rescanForm } from "./rescan-form.ts";
import { type ReviewActions, reviewSection } from "./review-section.ts";

/** What people can do after the approval. */
interface NextStep {
  /**
   * While true, the button that makes the bundle is disabled; the one that shows a bundle isn't.
   */
  isWaiting(): boolean;
  prepare(): unknown;
  showBundle(): unknown;
}

/** The scans' findings, for the person to change and approve. */
export function reviewView(
  snapshot: DesktopLocalPrepSnapshot,
  actions: ReviewActions & { bundle: NextStep },
): { content: Child; footer: Child } {
  const { phase, scanState, setupReviewState: review } = snapshot;
  const { bundle, choices, files, scans } = actions;
  // Before there is a review, both parts are empty. The code below, and the sections, rely on
  // having one.
  if (!review) return { content: null, footer: null };
  const isScanning = phase === "local_scan_running" || scans.isWaiting();
  // Lower case, as the titles end up within a sentence: "Not scanned to the end: databases, other
  // files".
  const failed = review.sections.filter(({ status }) => status === "failed").map(({ title }) => title.toLowerCase());
  // Null if nothing is unsaved. Otherwise the title holds back both bundle buttons and is named
  // beside them.
  const unsaved = files.readUnsaved()?.title ?? null;
  const instructions = el("textarea", {
    id: "instructions",
    rows: 3,
    // Runs on each keystroke, and each one withdraws an approval that was given.
    oninput: (event: Event) => choices.instruct((event.target as HTMLTextAreaElement).value),
  });
  instructions.textContent = choices.read().instructions;

  // Failed sections don't prevent an approval: they are only listed, with a button to repeat them.
  // A running scan does, since its findings may still change. Rescanning everything is offered
  // only if at least one scan wasn't left out.
  return {
    content: [
      el(
        "section",
        { class: "review-section" },
        el("header", { class: "list-title" }, el("h2", {}, "What the machine gets")),
        el("p", {}, "Untick what stays here. Nothing goes to a machine before you approve."),
        machineNotice(),
        !isScanning &&
          Object.values(scanState).some(({ skippedAt }) => !skippedAt) &&
          rescanForm({
            key: "all",
            label: "Scan everything again…",
            note: LOSES_EDITS,
            onRescan: scans.rescanAll,
          }),
      ),
      review.sections.map((section) => reviewSection(section, snapshot, actions)),
      el(
        "section",
        { class: "instructions" },
        el("h2", {}, el("label", { for: "instructions" }, "What should the machine's agents know?")),
        instructions,
      ),
    ],
    footer: isApproved(review, choices.read())
      ? [
          el("strong", { role: "status" }, "Approved"),
          hasBundle(snapshot, choices.read())
            ? el(
                "button",
                { class: "primary", disabled: unsaved !== null, onclick: bundle.showBundle },
                "Go on with the bundle",
              )
            : el(
                "button",
                { class: "primary", disabled: unsaved !== null || bundle.isWaiting(), onclick: bundle.prepare },
                "Make the bundle",
              ),
          el("button", { onclick: choices.withdraw }, "Withdraw approval"),
          el(
            "small",
            { role: "status" },
            unsaved === null
              ? "When the plan changes, you approve it again."
              : ["First save your changes to ", showName(unsaved), ", or cancel them."],
          ),
        ]
      : [
          el("button", { class: "primary", disabled: isScanning, onclick: () => choices.approve(review) }, "Approve"),
          !isScanning && failed.length > 0 && el("button", { onclick: scans.repeatFailed }, "Repeat what failed"),
          el(
            "small",
            { role: "status" },
            isScanning ? "Scanning again…" : failed.length > 0 && `Not scanned to the end: ${failed.join(", ")}`,
          ),
        ],
  };
}
