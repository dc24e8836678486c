/*
 * Turns the found agent settings into one checklist per agent, followed by the warnings from
 * reading them. The selection belongs to the caller: each list shows its own part of it and
 * reports a changed selection back.
 */
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { checklist } from "../checklist.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { AGENT_NAMES } from "../format.ts";
import { showName } from "../show-name.ts";
import { changeSelection, listChosen, type Selection } from "./selection.ts";

type FoundSettings = NonNullable<DesktopLocalPrepSnapshot["agentConfig"]>;
type FoundSetting = FoundSettings["items"][number];

/** The settings of coding agents on this computer, one list for each agent. */
export function agentSettings(
  { items, parseWarnings }: FoundSettings,
  selection: Selection,
  onChoose: (selection: Selection) => unknown,
): Child {
  if (items.length === 0) return el("section", {}, el("h2", {}, "Agent settings"), el("p", {}, "None were found."));
  // Claude comes before Codex, whatever the order of the items, and an agent without settings gets
  // no list.
  const agents = (["claude", "codex"] as const).filter((agent) => items.some((item) => item.agent === agent));
  return [
    agents.map((agent) => {
      const own = items.filter((item) => item.agent === agent);
      return checklist({
        title: `${AGENT_NAMES[agent]} settings`,
        items: own.map((item) => ({ id: item.id, label: item.label, facts: describeSetting(item, items) })),
        chosen: listChosen(own, selection),
        // The chosen ids speak only for this agent's list, so its items go along with the whole
        // selection.
        onChoose: (chosen) => onChoose(changeSelection(selection, own, chosen)),
      });
    }),
    parseWarnings.map((warning) => el("p", { class: "warning" }, showName(warning))),
  ];
}

function describeSetting(setting: FoundSetting, all: readonly FoundSetting[]): Child {
  const { defaultSelected, maskedSecret, parentItemId, portability, reason, sizeBytes } = setting;
  const parent = all.find(({ id }) => id === parentItemId);
  // The reason appears only for a setting that isn't portable or isn't selected by default. A
  // setting with a known parent names the parent instead.
  const needsWords = portability !== "portable" || !defaultSelected;
  return el(
    "small",
    { class: "facts" },
    describeSize(0, sizeBytes, false),
    maskedSecret && [". With ", el("code", {}, maskedSecret)],
    parent ? [". Goes only with ", showName(parent.label)] : needsWords && `. ${reason}`,
  );
}
