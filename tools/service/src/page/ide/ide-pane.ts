/*
 * Shows the editor while the machine runs, and otherwise a note with a button to wake it, disabled
 * while waking is under way.
 */
import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary } from "../state.ts";
import { ideFrame } from "./ide-frame.ts";

/** The machine's editor, while the machine runs. */
export function idePane(machine: MachineSummary, { setPower }: Actions): Child {
  const { alias, instanceId, power } = machine;
  // Keyed by instance, so a new instance of the same machine gets a fresh frame.
  if (power === "running") return ideFrame(instanceId, machine);
  return el(
    "section",
    { class: "ide-rest" },
    el("p", {}, power === "waking" ? `${alias} is waking up…` : `${alias} is asleep.`),
    el("button", { disabled: power === "waking", onclick: () => setPower(machine) }, "Wake up"),
  );
}
