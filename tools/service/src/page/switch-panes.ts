/** F6 moves the focus from the side bar to what it opened, and back from there, also out of a terminal. */
export function switchPanes(event: KeyboardEvent): void {
  if (event.key !== "F6") return;
  event.preventDefault();
  // Right after a click in the side bar, the heading has the focus: F6 then leads on into the view.
  const isInside =
    document.querySelector("main")?.contains(document.activeElement) && !document.activeElement?.matches("h1");
  const places = isInside ? [".side-bar [aria-current]", ".side-bar a"] : [".composer textarea:enabled", CONTROL];
  for (const place of places) {
    const found = document.querySelector<HTMLElement>(place);
    if (!found) continue;
    found.focus();
    return;
  }
}

const CONTROL = "main :is(a, button, input, select, summary, textarea):not(:disabled)";
