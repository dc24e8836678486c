/*
 * Runs the find bar's page: typing sends the query over the preload's bridge, and Enter or the
 * buttons step through the matches. Nothing is returned directly; results arrive later through
 * `onResult`, which updates the status and enables or disables the buttons.
 */
import type { DesktopFindBar, FindBarResult } from "./desktop-find-bar.ts";

const { desktopFindBar } = window as unknown as { desktopFindBar: DesktopFindBar };
const find = <Element extends HTMLElement>(id: string) => document.getElementById(id) as Element;
const query = find<HTMLInputElement>("query");
const status = find("status");
const previous = find<HTMLButtonElement>("previous");
const next = find<HTMLButtonElement>("next");

query.addEventListener("input", search);
query.addEventListener("keydown", (event) => {
  // While an input method composes, Enter chooses a word.
  if (event.key !== "Enter" || event.isComposing) return;
  event.preventDefault();
  step(!event.shiftKey);
});
document.addEventListener("keydown", (event) => {
  if (event.key === "Escape" && !event.isComposing) desktopFindBar.close();
});
previous.addEventListener("click", () => step(false));
next.addEventListener("click", () => step(true));
find("close").addEventListener("click", () => desktopFindBar.close());

desktopFindBar.onOpened(() => {
  focusQuery();
  // Repeats the last search, which ended when the bar was closed.
  if (query.value) search();
});
desktopFindBar.onResult((result) => {
  // Skips interim counts and late answers: once `ab` has become `abc`, a result for `ab` no longer
  // applies.
  if (result.finalUpdate && result.query === query.value) show(result);
});
focusQuery();

function search(): void {
  if (!query.value) show(null);
  desktopFindBar.search(query.value);
}

function step(forward: boolean): void {
  // Enter gets here even without matches, so the button's state, set by `show`, serves as the
  // check.
  if (!next.disabled) desktopFindBar.step(query.value, forward);
}

function show(result: FindBarResult | null): void {
  // Match 3 among 12 gives "3 of 12"; null empties and hides the status.
  status.textContent = result && (result.matches ? `${result.activeMatchOrdinal} of ${result.matches}` : "No results");
  status.hidden = !result;
  status.classList.toggle("missing", result?.matches === 0);
  previous.disabled = next.disabled = !result?.matches;
}

function focusQuery(): void {
  query.focus();
  query.select();
}
