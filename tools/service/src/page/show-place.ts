import type { PageState } from "./state.ts";

let shownPlace: Element | null = null;
/** Keeps the current entry in view when the list's size changes. It also runs as soon as it observes the list. */
const listSize = new ResizeObserver(() => shownPlace?.scrollIntoView({ block: "nearest" }));
/** The selector of the element that gets the focus once the next view is there; null if the focus stays. */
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
  // The text field doesn't take the focus away from another element, such as a terminal.
  const isFree = awaited === "h1" || document.activeElement === document.body;
  if (isFree) root.querySelector<HTMLElement>(awaited)?.focus();
  awaited = null;
}

/** Scrolls to the current entry when it changes, not at each rendering: people may be looking through the list. */
function showPlaceInList(root: HTMLElement): void {
  const place = root.querySelector(".machine [aria-current]");
  if (place === shownPlace) return;
  shownPlace = place;
  listSize.disconnect();
  if (place) listSize.observe(place.closest(".machines")!);
}
