import { type Child, el } from "../dom.ts";
import type { ScanActions } from "./create-scan-actions.ts";
import type { SetupSnapshot } from "./local-setup.ts";
import { isInterruption, scanList } from "./scan-list.ts";

/** The first scans of a project: before, while and after they run. */
export function scansView(snapshot: SetupSnapshot, actions: ScanActions): { content: Child; footer: Child } {
  const { codexInstalling, currentMessage, phase, scanFocus, scanState } = snapshot;
  const rows = Object.values(scanState);
  const isRunning = phase === "local_scan_running";
  const queued = rows.filter(({ status }) => status === "queued");
  const interrupted = rows.filter(({ error, status }) => status === "failed" && isInterruption(error));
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
          el("input", { type: "checkbox", id: "beyond-project", checked: scanFocus === "project_with_local_config" }),
          el(
            "span",
            {},
            "Look outside the project, too, where it points to: at settings such as ~/.npmrc or ~/.pgpass",
          ),
        ),
    ],
    footer: isRunning
      ? [
          el("progress", { max: rows.length, value: rows.length - unfinished().length }),
          el("small", { role: "status" }, currentMessage),
        ]
      : queued.length > 0
        ? [
            el(
              "button",
              { class: "primary", onclick: () => actions.scanAll(readsBeyondProject()) },
              queued.length === rows.length ? "Start the scans" : "Scan the rest",
            ),
            el("button", { onclick: actions.goOn }, "Go on without them"),
          ]
        : [
            interrupted.length > 0 &&
              el("button", { class: "primary", onclick: actions.repeatInterrupted }, "Repeat what stopped"),
            el("button", { onclick: actions.goOn }, "Go on to the review"),
          ],
  };

  function unfinished() {
    return rows.filter(({ status }) => status === "running" || status === "rescanning");
  }

  /** Once scans have begun, they all look in the same places. */
  function readsBeyondProject(): boolean {
    const box = document.querySelector<HTMLInputElement>("#beyond-project");
    return box ? box.checked : scanFocus === "project_with_local_config";
  }
}
