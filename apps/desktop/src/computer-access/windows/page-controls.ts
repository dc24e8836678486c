import type { Rectangle } from "../../platform/events.ts";
import type { PlatformWindow } from "../../platform/windows.ts";
import { MAX_HEIGHT, type QuestionPlace, type QuestionSize } from "../../question-windows/place-question.ts";
import { BUTTON_DELAY_MS } from "../../question-windows/question-window.ts";
import { CLICK_SETUP_SCRIPT, type PageClick } from "../pages/click-setup-script.ts";
import { CARD_MARGIN } from "./composer-anchor.ts";

/** The size until the page has been measured. */
export const INITIAL_SIZE = { width: 560, height: 260 };

export interface PageControls {
  /** Fills the window with a complete page. */
  load(document: string): Promise<void>;
  install(): Promise<void>;
  /** Ignores clicks until the page has been unchanged for a short time. */
  arm(): Promise<void>;
  nextClick(): Promise<PageClick | undefined>;
  /** Sets the page's width, or lets the page choose its own up to the main window's. Returns the resulting size. */
  measure(main?: Rectangle, width?: number): Promise<QuestionSize>;
  /** Runs work on the window, one piece after the other. Failures are ignored. */
  queue(work: () => unknown): Promise<void>;
  /** Runs work that changes what the person sees. Clicks made meanwhile don't count. */
  change(work: () => unknown): Promise<void>;
}

/** Controls the page of a computer-access window with the client's scripts: the page has none of its own. */
export function createPageControls(window: PlatformWindow): PageControls {
  let queued = Promise.resolve();
  let changedAt = Number.NEGATIVE_INFINITY;
  // Async, since a window that has just closed throws synchronously.
  const run = async (script: string) => window.webContents.executeJavaScript(script);
  const arm = () => {
    changedAt = performance.now();
    return run("armButtons()");
  };

  return {
    async load(document) {
      await window.loadURL("data:text/html;charset=utf-8,");
      // Not as part of the URL: URLs can't exceed two megabytes, and even one megabyte takes Chromium many seconds.
      await run(`document.write(${JSON.stringify(document)}); document.close()`);
    },
    install: () => run(CLICK_SETUP_SCRIPT),
    arm,
    async nextClick() {
      for (;;) {
        const click: PageClick | undefined = await run("nextClick()");
        // Ignores clicks just after a change: the page learns of it a moment later, and accepts them until then.
        const isTooEarly = performance.now() < changedAt + BUTTON_DELAY_MS;
        if (!isTooEarly || !click || "step" in click) return click;
      }
    },
    async measure(main, width) {
      const { zoomFactor } = window.webContents;
      const toLength = (points?: number) => (points ? `${points / zoomFactor}px` : "");
      const widths = [toLength(width), toLength(main && main.width - 2 * CARD_MARGIN)];
      const size = await run(`(${measurePage})(${JSON.stringify(widths)}, ${MAX_HEIGHT}, ${zoomFactor})`);
      return size?.height ? size : INITIAL_SIZE;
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

export function placeWindow(window: PlatformWindow, { corner, height, width }: QuestionPlace): void {
  window.setContentSize(width, height);
  if (corner) window.setPosition(corner.x, corner.y);
}

function measurePage([width, maxWidth]: string[], maxHeight: number, zoomFactor: number): QuestionSize {
  const main = document.querySelector("main")!;
  main.style.removeProperty("--room");
  Object.assign(main.style, { width, maxWidth, maxHeight: "none" });
  const size = main.getBoundingClientRect();
  main.style.setProperty("--room", `${size.width}px`);
  main.style.maxHeight = "";
  return {
    width: Math.ceil(size.width * zoomFactor),
    height: Math.ceil(Math.min(size.height, maxHeight) * zoomFactor),
  };
}
