import type { PlatformWindow } from "../../platform/windows.ts";
import { BUTTON_DELAY_MS } from "../../question-windows/question-window.ts";
import { CLICK_SETUP_SCRIPT, type PageClick } from "../pages/click-setup-script.ts";
import type { PageSize, WindowPlace } from "./place-page-window.ts";

export interface PageControls {
  install(): Promise<void>;
  /** Clicks count again once the page has stood still for a while. */
  arm(): Promise<void>;
  nextClick(): Promise<PageClick | undefined>;
  /** Gives the page a width, or its own, and says how large it then is. */
  measure(width?: number): Promise<PageSize>;
  /** Does work on the window, one piece after the other. One that fails leaves the window as it was. */
  queue(work: () => unknown): Promise<void>;
  /** Does what the person will see. No click counts that was on its way meanwhile. */
  change(work: () => unknown): Promise<void>;
}

/** The only scripts that run in the page of a computer-access window. */
export function createPageControls(window: PlatformWindow): PageControls {
  let queued = Promise.resolve();
  let changedAt = Number.NEGATIVE_INFINITY;
  // A window that has just gone throws at once.
  const run = async (script: string) => window.webContents.executeJavaScript(script);
  const arm = () => {
    changedAt = performance.now();
    return run("armButtons()");
  };

  return {
    install: () => run(CLICK_SETUP_SCRIPT),
    arm,
    async nextClick() {
      for (;;) {
        const click: PageClick | undefined = await run("nextClick()");
        // The page hears of a change a moment after it, and may have taken a click until then.
        const isTooEarly = performance.now() < changedAt + BUTTON_DELAY_MS;
        if (!isTooEarly || !click || "step" in click) return click;
      }
    },
    async measure(width) {
      const { zoomFactor } = window.webContents;
      const ownWidth = width ? `${width / zoomFactor}px` : "";
      return (await run(`(${measurePage})(${JSON.stringify(ownWidth)}, ${zoomFactor})`)) ?? {};
    },
    queue(work) {
      queued = queued.then(work).then(
        () => {},
        () => {},
      );
      return queued;
    },
    async change(work) {
      await run("armButtons(false)");
      try {
        await work();
      } finally {
        await arm();
      }
    },
  };
}

export function placeWindow(window: PlatformWindow, { corner, height, width }: WindowPlace): void {
  window.setContentSize(width, height);
  if (corner) window.setPosition(corner.x, corner.y);
}

function measurePage(width: string, zoomFactor: number): PageSize {
  const main = document.querySelector("main")!;
  main.style.width = width;
  const size = main.getBoundingClientRect();
  return { width: Math.ceil(size.width * zoomFactor), height: Math.ceil(size.height * zoomFactor) };
}
