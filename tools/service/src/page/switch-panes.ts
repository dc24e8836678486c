/** F6 takes the keyboard from the side bar to what it opened, and back from there, terminals included. */
export function switchPanes(event: KeyboardEvent): void {
  if (event.key !== "F6") return;
  event.preventDefault();
  // The heading has the keyboard when the side bar's link has just led there.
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
