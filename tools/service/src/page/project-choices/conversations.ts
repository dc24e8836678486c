/*
 * Splits the found conversations into those of the current project and all others, and draws a
 * checklist for each. Both lists share one selection and one limit, which the caller holds, and
 * the limit applies to each list separately. Warnings follow at the end, with equal messages shown
 * once.
 */
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { checklist } from "../checklist.ts";
import { describeSize } from "../describe-size.ts";
import { type Child, el } from "../dom.ts";
import { AGENT_NAMES, ago } from "../format.ts";
import { showName } from "../show-name.ts";
import { changeSelection, listChosen, type Selection } from "./selection.ts";

type FoundConversations = NonNullable<DesktopLocalPrepSnapshot["agentThreadHistory"]>;
type FoundConversation = FoundConversations["items"][number];

/** Earlier conversations with coding agents, those about the project first. */
export function conversations(
  { items, scanWarnings }: FoundConversations,
  selection: Selection,
  limit: number,
  { onChoose, onShowMore }: { onChoose(selection: Selection): unknown; onShowMore(): unknown },
): Child {
  const isOwn = ({ scope }: FoundConversation) => scope === "current_project";
  // The section about this project stays even when empty, and says so; an empty list of others is
  // left out.
  const own = items.filter(isOwn);
  const others = items.filter((item) => !isOwn(item));
  return [
    own.length > 0
      ? list("Conversations about this project", own)
      : el("section", {}, el("h2", {}, "Conversations about this project"), el("p", {}, "None were found.")),
    others.length > 0 && list("Other conversations", others),
    [...new Set(scanWarnings.map(({ message }) => message))].map((message) =>
      el("p", { class: "warning" }, showName(message)),
    ),
  ];

  // Facts are built only for rows below the limit: with a limit of 20, those at index 0 to 19.
  function list(title: string, listed: readonly FoundConversation[]): Child {
    return checklist({
      title,
      items: listed.map((item, index) => ({
        id: item.id,
        label: describe(item),
        facts: index < limit && listFacts(item),
      })),
      limit,
      onShowMore,
      chosen: listChosen(listed, selection),
      onChoose: (chosen) => onChoose(changeSelection(selection, listed, chosen)),
    });
  }
}

function describe({ firstUserMessage, title }: FoundConversation): string {
  // An empty title counts as missing too, and so does an empty first message.
  return title || firstUserMessage || "Without a title";
}

function listFacts({ archived, backend, lastUpdatedAt, sizeBytes, warning }: FoundConversation): Child {
  // Absent facts are filtered out before joining, so a conversation without a date leaves no stray
  // comma.
  const facts = [
    AGENT_NAMES[backend],
    lastUpdatedAt && ago(Date.parse(lastUpdatedAt)),
    describeSize(0, sizeBytes, false),
    archived && "archived",
  ];
  return el("small", { class: "facts" }, facts.filter(Boolean).join(", "), warning && `. ${warning.message}`);
}
