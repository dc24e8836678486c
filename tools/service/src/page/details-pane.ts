import { type Child, el } from "./dom.ts";
import { POWER_TEXTS } from "./format.ts";
import { signalFlag } from "./signal-flags.ts";
import { type Actions, type MachineSummary, type PageState, selectedMachine } from "./state.ts";

/** The selected machine: its state, its project and what listens on it. */
export function detailsPane(state: PageState, actions: Actions): Child {
  const machine = selectedMachine(state);
  if (!machine) return el("aside", { class: "details", "aria-label": "Details" });
  const { power, size, project } = machine;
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
    el("h3", {}, "Ports"),
    ports(machine, state),
  );
}

function row(name: string, value: Child): Child {
  return [el("dt", {}, name), el("dd", {}, value)];
}

function ports({ power, ports: all }: MachineSummary, { portEntries, clientObjects }: PageState): Child {
  const shown = power === "running" ? all.filter(({ internal }) => !internal) : [];
  if (shown.length === 0) return el("p", { class: "quiet" }, "Nothing is listening.");
  return [
    el(
      "ul",
      { class: "ports" },
      shown.map(({ port, processName, appProtocol }) => {
        const local =
          portEntries.find(({ remotePort, localPort }) => remotePort === port && localPort)?.localPort ?? null;
        const address = `localhost:${local}`;
        return el(
          "li",
          { "data-key": port },
          el("code", {}, String(port)),
          el("span", {}, processName ?? "unknown"),
          local !== null &&
            (appProtocol === "http"
              ? el("a", { href: `http://${address}`, target: "_blank" }, address)
              : el("small", {}, address)),
        );
      }),
    ),
    clientObjects.length === 0 &&
      el("p", { class: "quiet" }, "The desktop client brings these ports to your computer."),
  ];
}
