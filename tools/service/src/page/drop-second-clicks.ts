/** Links with a target stay out: the second click raises the workbench, so it has to open their window once more. */
const CONTROLS = "a:not([target]), button, label:has([type=checkbox], [type=radio])";

/** Makes a double click on a control one click: the second would undo the first, or press what has come up there. */
export function dropSecondClicks(): void {
  // Or what has just opened loses the focus.
  dropSecond("mousedown", CONTROLS);
  // In a summary, a double click still selects a word.
  dropSecond("click", `${CONTROLS}, summary`);
}

function dropSecond(type: "click" | "mousedown", controls: string): void {
  document.addEventListener(
    type,
    (event) => {
      // The third click counts: people remove several entries of a list by quick clicks.
      if (event.detail !== 2 || !(event.target as Element).closest(controls)) return;
      event.preventDefault();
      event.stopPropagation();
    },
    { capture: true },
  );
}
