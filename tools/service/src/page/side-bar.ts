/*
 * Builds the navigation beside the views from the page's state: machines with their threads, links
 * to the other views, and the accounts. Links carry their target in the address that `buildPath`
 * makes, while buttons call `actions`. The entry for the current route is marked with
 * `aria-current`, which `showPlace` looks up to scroll the list. The arrow keys move the focus
 * through all of it, whichever part a link or button belongs to.
 */
import { type Child, el } from "./dom.ts";
import { AGENT_NAMES, ago, POWER_TEXTS, STATUS_TEXTS } from "./format.ts";
import { buildPath, type Route, type View } from "./route.ts";
import { signalFlag } from "./signal-flags.ts";
import { type Actions, type MachineSummary, type PageState, selectedMachine, type ThreadSummary } from "./state.ts";

/** Machines with their threads, the way to the client's own page, and who is signed in. */
export function sideBar(state: PageState, actions: Actions): Child {
  const { overview, route, clientObjects } = state;
  // Compared by identity below, which works because `selectedMachine` returns an element of the
  // same `overview.machines`. It may be a machine that the address doesn't name, such as the first
  // one.
  const selected = selectedMachine(state);
  return el(
    "nav",
    { class: "side-bar", "aria-label": "Machines and threads", "aria-keyshortcuts": "F6", onkeydown: moveFocus },
    el(
      "header",
      {},
      el("a", { class: "brand", href: "/desktop" }, "Orvane"),
      el(
        "button",
        { class: "plain", title: `Use the ${state.dark ? "light" : "dark"} theme`, onclick: actions.toggleTheme },
        state.dark ? "Light" : "Dark",
      ),
    ),
    el(
      "div",
      { class: "machines" },
      overview
        ? overview.machines.map((machine) =>
            machineEntry(machine, machine === selected && route.view === "thread", state),
          )
        : el("p", { class: "quiet" }, "Looking for your machines…"),
      overview?.machines.length === 0 && el("p", { class: "quiet" }, "You have no machines yet."),
      el("a", { class: "row new", ...linkTo("new-project", route) }, "New project"),
    ),
    el(
      "div",
      { class: "side-foot" },
      el("a", { class: "row", ...linkTo("agents", route) }, "Agents"),
      el("a", { class: "row", ...linkTo("connections", route) }, "Connections"),
      el("a", { class: "row", ...linkTo("computer", route) }, "This computer"),
      el(
        "a",
        { class: "row", ...linkTo("client", route) },
        el("span", {}, "Desktop"),
        el("small", {}, clientObjects.length > 0 ? `${clientObjects.length} objects` : "in the client"),
      ),
      overview?.viewer &&
        el(
          "div",
          { class: "row" },
          el("span", {}, "Free plan"),
          el("button", { class: "plain", onclick: () => actions.startTrial() }, "Start trial"),
        ),
      accounts(state, actions),
    ),
  );
}

/**
 * Keeps the selected machine in the address, so that it's still selected after a visit to another
 * view. The thread is dropped.
 */
function linkTo(view: View, route: Route) {
  return { href: buildPath({ view, box: route.box }), "aria-current": route.view === view && "page" };
}

/**
 * The machine's own row is current only while the route names no thread; otherwise the mark
 * belongs to the thread's entry. Its link names no thread either, so it leads from a thread back
 * to the machine.
 */
function machineEntry(machine: MachineSummary, isSelected: boolean, { route, settings }: PageState): Child {
  return el(
    "section",
    { class: `machine ${machine.power}`, "data-key": machine.instanceId },
    el(
      "a",
      {
        class: "row",
        href: buildPath({ box: machine.alias }),
        "aria-current": isSelected && !route.thread && "page",
        title: machine.alias,
      },
      signalFlag(machine.alias),
      el("strong", {}, machine.alias),
      machine.power !== "running" && el("small", {}, POWER_TEXTS[machine.power]),
    ),
    machine.threads.map((thread) =>
      threadEntry(thread, machine.alias, {
        isSelected: route.view === "thread" && route.thread === thread.id,
        showsAgents: settings?.threadList.showProviderLogos ?? false,
      }),
    ),
  );
}

/**
 * The address gets the machine as well as the thread, so `selectedMachine` can find the machine by
 * its alias before the thread has loaded. A thread with the status "ready" gets no sign; for the
 * others, the label puts the sign's meaning into words.
 */
function threadEntry(
  { agent, id, title, status, updatedAt }: ThreadSummary,
  box: string,
  { isSelected, showsAgents }: { isSelected: boolean; showsAgents: boolean },
): Child {
  return el(
    "a",
    {
      class: "row thread",
      href: buildPath({ box, thread: id }),
      "aria-current": isSelected && "page",
      title,
      "data-key": id,
    },
    status !== "ready" && el("i", { class: status, role: "img", "aria-label": STATUS_TEXTS[status] }),
    el("span", {}, title),
    el("small", {}, showsAgents && `${AGENT_NAMES[agent]} · `, ago(updatedAt)),
  );
}

function accounts({ overview, accounts }: PageState, actions: Actions): Child {
  // Until the backend has answered, nobody can tell a visitor from a viewer, so neither "Sign in"
  // nor "Sign out" appears.
  if (!overview) return null;
  const { viewer } = overview;
  // The other accounts are listed even when there is no viewer: after signing out of one account,
  // a person can still switch to another.
  return [
    viewer
      ? el(
          "div",
          { class: "row" },
          el("strong", { title: viewer.email }, viewer.name),
          el("button", { class: "plain", onclick: () => actions.signOut() }, "Sign out"),
        )
      : el(
          "div",
          { class: "visitor" },
          el("p", {}, "You are looking at a sample workspace."),
          el("button", { class: "primary", onclick: () => actions.go({ view: "signin" }) }, "Sign in"),
        ),
    accounts
      .filter(({ isActive }) => !isActive)
      .map((account) =>
        el(
          "div",
          { class: "row", "data-key": account.namespace },
          el("span", { title: account.email }, account.name),
          el("button", { class: "plain", onclick: () => actions.switchAccount(account) }, "Switch"),
        ),
      ),
    viewer && el("a", { class: "row", href: buildPath({ view: "signin" }) }, "Add an account"),
  ];
}

/**
 * Handles the up and down arrows for the whole bar, since key events from its links and buttons
 * bubble up to the `nav`.
 */
function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  // Collected anew at each key press, because rendering can change the entries. Hidden ones are
  // left out, or the focus would seem to get stuck on them.
  const links = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>("a, button")].filter((link) =>
    link.checkVisibility(),
  );
  const target = links[links.indexOf(document.activeElement as HTMLElement) + step];
  // There is no wrapping: above the first entry the index is -1, and below the last it equals the
  // length, so both give undefined. The key then keeps its ordinary effect.
  if (!target) return;
  // Otherwise the list would also scroll by the arrow key while the focus moves.
  event.preventDefault();
  target.focus();
}
