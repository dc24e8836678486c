/**
 * Without links that open a window. Their second click has to count: it brings the workbench in front of the window, so
 * it must open the window again.
 */
const CONTROLS = "a:not([target]), button, summary, label:has([type=checkbox], [type=radio])";

/** Ignores the second click of a double click on a control: it would undo the first, or hit what has come up there. */
export function dropSecondClicks(): void {
  let isPressed = false;
  for (const type of ["mousedown", "click"] as const) {
    document.addEventListener(
      type,
      (event) => {
        const target = event.target as Element;
        const isControl = target.closest(CONTROLS) !== null;
        if (type === "mousedown" && event.detail === 1) isPressed = isControl;
        // The third click counts: people remove several entries of a list by quick clicks.
        if (event.detail !== 2 || !(isControl || isPressed)) return;
        // In a command, a double click still selects a word.
        if (type === "mousedown" && target.closest("summary code")) return;
        event.preventDefault();
        event.stopPropagation();
      },
      { capture: true },
    );
  }
}
