import { type Child, el } from "./dom.ts";
import { POWER_TEXTS } from "./format.ts";
import { signalFlag } from "./signal-flags.ts";
import { type Actions, type MachineSummary, type PageState, selectedMachine } from "./state.ts";

/** Why a port has no local address, where the client gives no reason of its own. */
const ABSENCES: Record<string, string> = {
  excluded_by_default: "The project doesn't forward this port.",
  excluded_by_rule: "The project doesn't forward this port.",
  forwarding_disabled: "The project forwards no ports.",
  localhost_kept_elsewhere: "Localhost is kept on another machine.",
};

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
    ports(machine, state, actions),
    localhostChoice(machine, state, actions),
  );
}

function row(name: string, value: Child): Child {
  return [el("dt", {}, name), el("dd", {}, value)];
}

function ports({ instanceId, power, ports: all }: MachineSummary, state: PageState, actions: Actions): Child {
  const shown = power === "running" ? all.filter(({ internal }) => !internal) : [];
  if (shown.length === 0) return el("p", { class: "quiet" }, "Nothing is listening.");
  // The client still reports the last machine for a moment after another is selected.
  const entries = state.portEntries.filter(({ boxKey }) => boxKey === `instance:${instanceId}`);
  return [
    el(
      "ul",
      { class: "ports" },
      shown.map(({ port, processName, appProtocol }) => {
        const entry = entries.find(({ remotePort }) => remotePort === port);
        const address = entry?.localPort ? `localhost:${entry.localPort}` : null;
        const remark = entry && (entry.message ?? ABSENCES[entry.status]);
        return el(
          "li",
          { "data-key": port },
          el("code", {}, String(port)),
          el("span", {}, processName ?? "unknown"),
          address &&
            (appProtocol === "http"
              ? el("a", { href: `http://${address}`, target: "_blank" }, address)
              : el("small", {}, address)),
          remark && el("small", { class: "quiet" }, remark),
          entry?.canApproveAlternate &&
            el("button", { onclick: () => actions.useAlternatePort(port, true) }, "Use another port"),
          entry?.canUnpinAlternate &&
            el("button", { onclick: () => actions.useAlternatePort(port, false) }, `Return to ${port}`),
        );
      }),
    ),
    explainMissingPorts(state),
  ];
}

function localhostChoice(machine: MachineSummary, state: PageState, actions: Actions): Child {
  const { clientObjects, localhostOwner, overview } = state;
  if (clientObjects.length === 0 || !overview?.viewer) return null;
  if (!localhostOwner) {
    return el("button", { onclick: () => actions.keepLocalhost(machine) }, `Keep localhost on ${machine.alias}`);
  }
  return [
    el("p", { class: "quiet" }, `Localhost stays on ${localhostOwner.label}.`),
    el("button", { onclick: () => actions.keepLocalhost(null) }, "Let it follow the selection"),
  ];
}

function explainMissingPorts({ clientObjects, overview }: PageState): Child {
  if (clientObjects.length === 0) {
    return el("p", { class: "quiet" }, "The desktop client brings these ports to your computer.");
  }
  return !overview?.viewer && el("p", { class: "quiet" }, "Sign in to have these ports on your computer.");
}
