/*
 * Draws a problem as an alert with its message, advice and detail, and at most one button: if both
 * are given, opening the machine wins over trying again.
 */
import { type Child, el } from "../dom.ts";
import type { Actions } from "../state.ts";
import type { Problem } from "./new-project-state.ts";

/** Says why it doesn't go on, and offers a way. */
export function problemPanel({ action, detail, machine, message, retry }: Problem, { go }: Pick<Actions, "go">): Child {
  return el(
    "section",
    { class: "problem", role: "alert" },
    el("p", {}, el("strong", {}, message), action && ` ${action}`),
    detail && el("small", {}, detail),
    machine
      ? el("button", { onclick: () => go({ box: machine }) }, `Open ${machine}`)
      : retry && el("button", { onclick: retry }, "Try again"),
  );
}
