import { type Child, el } from "./dom.ts";
import type { Actions } from "./state.ts";

/** Why a project can't go on, and what the person can do about it. */
export interface Problem {
  message: string;
  action?: string;
  detail?: string;
  isAboutName?: boolean;
  /** The name of the project's machine, if it has one. */
  machine?: string;
  retry?(): unknown;
}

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
