/*
 * Draws a sheet of checkboxes for the coding agents, ticked from the viewer's list; a click passes
 * a new list to the actions.
 */
import { type Child, el } from "./dom.ts";
import { AGENT_NAMES } from "./format.ts";
import type { Actions, PageState } from "./state.ts";

/** Which coding agents the viewer works with. */
export function agentsView({ overview }: PageState, actions: Actions): Child {
  const used = overview?.viewer?.agents;
  return el(
    "main",
    { class: "sheet" },
    el("header", { class: "title-bar" }, el("h1", {}, "Agents")),
    el(
      "div",
      { class: "sheet-content" },
      el("p", {}, used ? "New threads offer the agents that you use." : "Sign in to choose the agents that you use."),
      used &&
        (["codex", "claude"] as const).map((agent) =>
          el(
            "label",
            {},
            el("input", {
              type: "checkbox",
              checked: used.includes(agent),
              // One has to stay.
              disabled: used.length === 1 && used.includes(agent),
              // Passes the complete list, not the difference: with codex and claude in use,
              // unticking codex passes only claude, and ticking it again appends it, which gives
              // claude, codex.
              onchange: () =>
                actions.useAgents(used.includes(agent) ? used.filter((other) => other !== agent) : [...used, agent]),
            }),
            AGENT_NAMES[agent],
          ),
        ),
    ),
  );
}
