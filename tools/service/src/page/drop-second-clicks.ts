/** Links with a target stay out: the second click raises the workbench, so it has to open their window once more. */
const CONTROLS = "a:not([target]), button, summary, label:has([type=checkbox], [type=radio])";

/** Makes a double click on a control one click: the second would undo the first, or hit what has come up there. */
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
