/*
 * Builds the ports section of a machine by joining what the machine reports as listening with what
 * the desktop client reports as forwarded. The list appears for everyone, the forwarding rules
 * need a signed-in viewer, and the choices about localhost and stable addresses need the client as
 * well. Nothing is kept here: each call draws from the page state, and the buttons only call
 * actions.
 */
import type { DesktopPortEntryStatus } from "../client.ts";
import { type Child, el } from "../dom.ts";
import type { Actions, MachineSummary, PageState } from "../state.ts";
import { portRules } from "./port-rules.ts";
import { stableAddresses } from "./stable-addresses.ts";

/** Why a port has no local address, where the client gives no reason of its own. */
const ABSENCES: { [Status in DesktopPortEntryStatus]?: string } = {
  excluded_by_default: "The project doesn't forward this port.",
  excluded_by_rule: "The project doesn't forward this port.",
  forwarding_disabled: "The project forwards no ports.",
  localhost_kept_elsewhere: "Localhost is kept on another machine.",
};

/** What listens on a machine, and where it answers on this computer. */
export function machinePorts(machine: MachineSummary, state: PageState, actions: Actions): Child {
  // Any client object in the state counts as running inside the desktop client;
  // explainMissingPorts uses the same test.
  const isInClient = state.clientObjects.length > 0;
  const isSignedIn = state.overview?.viewer != null;
  return el(
    "section",
    { class: "machine-ports" },
    el("h3", {}, "Ports"),
    list(machine, state, actions),
    isInClient && isSignedIn && localhostChoice(machine, state, actions),
    isSignedIn && portRules(machine, actions),
    isInClient && isSignedIn && stableAddresses(machine, state, actions),
  );
}

function list({ instanceId, power, ports: all }: MachineSummary, state: PageState, actions: Actions): Child {
  // A machine that isn't running shows no ports, even if its summary still lists some.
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
        // Without a local port there is no address, and the row shows only port, process and
        // remark. Remote port 3000 with local port 3001 reads localhost:3001, and becomes a link
        // only for http.
        const address = entry?.localPort ? `localhost:${entry.localPort}` : null;
        // The client's own message wins. A status that ABSENCES doesn't name gives no remark.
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

function localhostChoice(machine: MachineSummary, { localhostOwner }: PageState, actions: Actions): Child {
  // With an owner, the text names that owner, which may be another machine than the one shown.
  // Passing null instead of a machine ends the choice.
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
  // False for a signed-in viewer in the client, who needs no explanation.
  return !overview?.viewer && el("p", { class: "quiet" }, "Sign in to have these ports on your computer.");
}
