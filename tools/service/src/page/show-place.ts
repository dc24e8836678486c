import type { PageState } from "./state.ts";

let shownPlace: Element | null = null;
/** It fires at once, and again when more accounts or a lower window leave the list less room. */
const listSize = new ResizeObserver(() => shownPlace?.scrollIntoView({ block: "nearest" }));
/** Gets the focus as soon as the page is there to which a step leads. */
let awaited: "h1" | ".composer textarea" | null = null;

export function focusOnArrival(selector: typeof awaited): void {
  awaited = selector;
}

/** Tells the person where they are: in the list of machines, in the window's title and by the focus. */
export function showPlace(root: HTMLElement, state: PageState): void {
  showPlaceInList(root);
  const heading = root.querySelector("h1");
  document.title = heading ? `${heading.textContent} · Orvane` : "Orvane";
  if (!awaited || (state.route.thread && state.thread === undefined)) return;
  // Something else may have the keyboard by then, such as a terminal.
  const isFree = awaited === "h1" || document.activeElement === document.body;
  if (isFree) root.querySelector<HTMLElement>(awaited)?.focus();
  awaited = null;
}

/** Not at each change: people may look through the list meanwhile. */
function showPlaceInList(root: HTMLElement): void {
  const place = root.querySelector(".machine [aria-current]");
  if (place === shownPlace) return;
  shownPlace = place;
  listSize.disconnect();
  if (place) listSize.observe(place.closest(".machines")!);
}
