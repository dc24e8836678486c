import { BUTTON_DELAY_MS } from "../../question-windows/question-window.ts";

export type PageClick = { step: string } | { action?: string; duration?: string; scope?: string };

/**
 * Gives a page `nextClick`, which resolves with the person's next choice, and `armButtons`, for whoever has changed what
 * the person sees: clicks count again after a while. With `false` they count for nothing until its next call. The page has
 * no scripts of its own.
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
    // A busy computer draws late: the time begins with the frame after the one that has the change.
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
  // An event bears the time at which the person's hand moved, however late it comes. A key that is held down repeats.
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
    // The press that brings the focus comes before it. One that follows closely was meant for what had the focus before.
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
    // The pressed button is out of sight, and with it the keyboard's place.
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
