import { BUTTON_DELAY_MS } from "../../question-windows/question-window.ts";

export type PageClick = { step: string } | { action?: string; duration?: string; scope?: string };

/**
 * Adds two functions to the page, which has no scripts of its own. `nextClick` resolves with the person's next choice.
 * Call `armButtons` after every visible change: it makes the page ignore clicks for a short time, or, with `false`,
 * until the next call.
 */
export const CLICK_SETUP_SCRIPT = `(${installClicks})(${BUTTON_DELAY_MS})`;

function installClicks(delayMs: number): void {
  const page = window as unknown as { armButtons(isStill?: boolean): void; nextClick?(): Promise<PageClick> };
  if (page.nextClick) return;
  let armedAt = 0;
  let pressedAt = 0;
  let focusedAt = 0;
  let timer = 0;
  let frame = 0;
  let answer: ((click: PageClick) => void) | null = null;

  page.armButtons = (isStill = true) => {
    armedAt = Number.POSITIVE_INFINITY;
    document.body.classList.add("arming");
    clearTimeout(timer);
    cancelAnimationFrame(frame);
    // A busy computer draws late, so the delay starts only after the frame that has the change.
    if (isStill)
      frame = requestAnimationFrame(() => {
        frame = requestAnimationFrame(startTimer);
      });
  };
  function startTimer(): void {
    armedAt = performance.now() + delayMs;
    timer = window.setTimeout(() => document.body.classList.remove("arming"), delayMs);
  }
  page.nextClick = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  // `timeStamp` is when the person pressed, however late the event arrives. A held key's repeats aren't new presses.
  for (const press of ["mousedown", "keydown"]) {
    addEventListener(
      press,
      (event) => {
        if (!(event as KeyboardEvent).repeat) pressedAt = event.timeStamp;
      },
      true,
    );
  }
  addEventListener("focus", (event) => {
    focusedAt = event.timeStamp;
  });
  document.addEventListener("click", (event) => {
    const target = (event.target as Element).closest<HTMLElement>("[data-action], [data-step]");
    // The press that focuses the window comes before the focus event, and counts. A press shortly after the event
    // doesn't: it may have been meant for the window that had the focus before.
    const isMeant = pressedAt >= armedAt && (pressedAt <= focusedAt || pressedAt >= focusedAt + delayMs);
    const isPersons = event.isTrusted && navigator.userActivation.isActive && isMeant;
    if (!target || !isPersons || !answer) return;
    const resolve = answer;
    answer = null;
    const { action, duration, scope, step } = target.dataset;
    if (step === undefined) return resolve({ action, duration, scope });
    for (const section of document.querySelectorAll("section")) section.hidden = section.id !== step;
    const shown = document.getElementById(step);
    shown?.querySelector(".subject dd")?.append(document.querySelector("pre")!);
    // The pressed button is hidden now, so the keyboard focus needs a new place.
    const next =
      shown?.querySelector<HTMLElement>("[aria-expanded]") ?? shown?.querySelector<HTMLElement>("[data-step]");
    next?.focus({ preventScroll: true });
    shown?.scrollIntoView();
    document.querySelector("main")?.classList.toggle("card", step === "card");
    page.armButtons();
    resolve({ step });
  });
  page.armButtons();
}
