import type { PageState } from "./state.ts";

let shownPlace: Element | null = null;
let shownAccounts: PageState["accounts"] | null = null;
/** Gets the focus as soon as the page is there to which a step leads. */
let awaited: "h1" | ".composer textarea" | null = null;

export function focusOnArrival(selector: typeof awaited): void {
  awaited = selector;
}

/** Tells the person where they are: in the list of machines, in the window's title and by the focus. */
export function showPlace(root: HTMLElement, state: PageState): void {
  showPlaceInList(root, state);
  const heading = root.querySelector("h1");
  document.title = heading ? `${heading.textContent} · Orvane` : "Orvane";
  if (!awaited || (state.route.thread && state.thread === undefined)) return;
  // Something else may have the keyboard by then, such as a terminal.
  const isFree = awaited === "h1" || document.activeElement === document.body;
  if (isFree) root.querySelector<HTMLElement>(awaited)?.focus();
  awaited = null;
}

/** Only when it is another one, or accounts take room from the list: people may look through the list meanwhile. */
function showPlaceInList(root: HTMLElement, { accounts }: PageState): void {
  const place = root.querySelector(".machine [aria-current]");
  if (place !== shownPlace || accounts !== shownAccounts) place?.scrollIntoView({ block: "nearest" });
  shownPlace = place;
  shownAccounts = accounts;
}
