/*
 * Turns one snapshot of the project's preparation into the content and footer of a wizard step,
 * and keeps no state of its own. The scans' statuses are sorted into queued, unfinished and ended
 * ones, and these counts together with the phase choose what the footer offers: progress while
 * scans run, a start while some are queued, otherwise the way on to the review. What people press
 * or tick goes to `actions`.
 */
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { type Child, el } from "../dom.ts";
import type { ScanActions } from "./create-scan-actions.ts";
import { scanList } from "./scan-list.ts";

/** The first scans of a project: before, while and after they run. */
export function scansView(snapshot: DesktopLocalPrepSnapshot, actions: ScanActions): { content: Child; footer: Child } {
  const { codexInstalling, currentMessage, phase, scanState } = snapshot;
  const rows = Object.values(scanState);
  // The phase decides this, not the rows: scans can still be queued while it's true, and the
  // footer then shows progress in place of its buttons.
  const isRunning = phase === "local_scan_running";
  const disabled = actions.isWaiting();
  // With no rows at all, `queued.length === rows.length` holds as 0 === 0, so the checkbox shows,
  // while the footer goes straight to "Go on to the review".
  const queued = rows.filter(({ status }) => status === "queued");
  const unfinished = rows.filter(({ status }) => status === "running" || status === "rescanning");
  const begunCount = rows.length - queued.length;
  // A failed scan counts as done, because it's neither queued nor unfinished. With five rows, of
  // which two are queued and one is running, three have begun and two are done: "2 of 3 done".
  const doneCount = begunCount - unfinished.length;
  // When all scans have ended, this shows the message of the last steps.
  const progress = unfinished.length > 0 ? `${doneCount} of ${begunCount} done` : currentMessage;
  return {
    content: [
      el(
        "section",
        {},
        el("h2", {}, "What does its machine need?"),
        el(
          "p",
          {},
          "Codex looks through the project for what a machine needs beside the code. That takes a few minutes. Then you decide what goes along.",
        ),
      ),
      codexInstalling &&
        el(
          "p",
          { class: "notice-line", role: "status" },
          el("progress"),
          "Installing Codex first. That happens only once.",
        ),
      scanList(snapshot, actions),
      queued.length === rows.length &&
        !isRunning &&
        el(
          "label",
          { class: "beyond" },
          el("input", {
            type: "checkbox",
            checked: actions.readFocus() === "project_with_local_config",
            // Nothing is kept here: the choice goes to `chooseFocus`, and `readFocus` supplies the
            // tick when the view is built again.
            onchange: (event: Event) =>
              actions.chooseFocus(
                (event.target as HTMLInputElement).checked ? "project_with_local_config" : "project_only",
              ),
          }),
          el("span", {}, "Also look at settings outside the project that it refers to, such as ~/.npmrc or ~/.pgpass"),
        ),
    ],
    footer: isRunning
      ? [el("progress", { max: begunCount, value: doneCount }), el("small", { role: "status" }, progress)]
      : queued.length > 0
        ? [
            el(
              "button",
              { class: "primary", disabled, onclick: actions.scanAll },
              queued.length === rows.length ? "Start the scans" : "Scan the rest",
            ),
            el("button", { disabled, onclick: actions.goOn }, "Go on without them"),
          ]
        : [
            rows.some(({ status }) => status === "failed") &&
              el("button", { class: "primary", disabled, onclick: actions.repeatFailed }, "Repeat what failed"),
            el("button", { disabled, onclick: actions.goOn }, "Go on to the review"),
          ],
  };
}
