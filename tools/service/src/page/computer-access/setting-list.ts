/*
 * Shows a row of three buttons for each of the account's settings, with the current choice
 * pressed; a click passes the new choice to `actions.setSetting`.
 */
import { type Child, el } from "../dom.ts";
import type { ComputerAccessOverview } from "../state.ts";
import type { ComputerActions } from "./computer-actions.ts";

/**
 * The keys are the values that are sent as `choice`, and their order here is the order of the
 * buttons.
 */
const CHOICES = { ask: "Ask", always: "Always allow", off: "Off" } as const;

/** The account's settings. "Always allow" counts here once the person has confirmed it at this computer. */
export function settingList({ settings }: ComputerAccessOverview, actions: ComputerActions): Child {
  if (settings.length === 0) return null;
  return el(
    "section",
    { "aria-label": "Settings" },
    el("h2", {}, "Settings for your agents"),
    settings.map(({ choice, id, name, scope }) => {
      // Marks projects, so that one isn't confused with another scope's entry of the same name.
      const place = scope === "project" ? `${name} (project)` : name;
      return el(
        "p",
        { class: "allowed", role: "group", "aria-label": place, "data-key": `${scope}:${id}` },
        el("span", {}, place),
        (Object.keys(CHOICES) as (keyof typeof CHOICES)[]).map((each) =>
          el(
            "button",
            { "aria-pressed": String(each === choice), onclick: () => actions.setSetting({ scope, id, choice: each }) },
            CHOICES[each],
          ),
        ),
      );
    }),
  );
}
