import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary } from "../state.ts";
import { ideFrame, reloadIde } from "./ide-frame.ts";

/** The machine's editor, while the machine runs. */
export function idePane(machine: MachineSummary, { setPower }: Actions): Child {
  const { alias, instanceId, power } = machine;
  if (power === "running") return ideFrame(instanceId, machine);
  return el(
    "section",
    { class: "ide-rest" },
    el("p", {}, power === "waking" ? `${alias} is waking up…` : `${alias} is asleep.`),
    el("button", { disabled: power === "waking", onclick: () => setPower(machine) }, "Wake up"),
  );
}

/** It opens over the editor. */
export function ideMenu(machine: MachineSummary, { setPower, toggleIde }: Actions): Child {
  const choose = (act: () => unknown) => (event: MouseEvent) => {
    (event.target as Element).closest("details")!.open = false;
    act();
  };
  return el(
    "details",
    {
      class: "menu",
      onkeydown: ({ currentTarget, key }: KeyboardEvent) => {
        if (key === "Escape") (currentTarget as HTMLDetailsElement).open = false;
      },
    },
    el("summary", { class: "button" }, "Editor menu"),
    el(
      "div",
      {},
      el("button", { class: "plain", onclick: choose(reloadIde) }, "Reload"),
      machine.power === "running" &&
        el("button", { class: "plain", onclick: choose(() => setPower(machine)) }, "Put to sleep"),
      el("button", { class: "plain", onclick: choose(toggleIde) }, "Close"),
    ),
  );
}
