/*
 * Draws the pane for the selected machine, with a button that wakes it or puts it to sleep and the
 * list of its ports. Without a selection the pane stays, but empty.
 */
import { type Child, el } from "./dom.ts";
import { POWER_TEXTS } from "./format.ts";
import { machinePorts } from "./ports/machine-ports.ts";
import { signalFlag } from "./signal-flags.ts";
import { type Actions, type PageState, selectedMachine } from "./state.ts";

/** The selected machine: its state, its project and what listens on it. */
export function detailsPane(state: PageState, actions: Actions): Child {
  const machine = selectedMachine(state);
  if (!machine) return el("aside", { class: "details", "aria-label": "Details" });
  const { power, size, project } = machine;
  // `!= null` also covers a missing overview, so the button is disabled until a viewer is known.
  // While a machine is waking it reads "Wake up" but can't be pressed.
  const canChange = state.overview?.viewer != null && power !== "waking";
  return el(
    "aside",
    { class: "details", "aria-label": "Details", tabindex: "-1" },
    el("header", {}, signalFlag(machine.alias), el("h2", {}, machine.alias)),
    el(
      "dl",
      {},
      row("State", el("span", { class: `power ${power}` }, POWER_TEXTS[power])),
      row("Project", project.name),
      row("Branch", el("code", {}, project.branch)),
      row("Size", size),
    ),
    el(
      "button",
      { disabled: !canChange, onclick: () => actions.setPower(machine) },
      power === "running" ? "Put to sleep" : "Wake up",
    ),
    machinePorts(machine, state, actions),
  );
}

/**
 * Returns a pair without a wrapper; `el` flattens it into the list.
 */
function row(name: string, value: Child): Child {
  return [el("dt", {}, name), el("dd", {}, value)];
}
