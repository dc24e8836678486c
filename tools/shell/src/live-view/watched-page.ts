/*
 * Connects one page of the client to the people who watch it: pictures go out through the cast,
 * and mouse, keys and choices come in. A script in a separate world of the page reports popup
 * fields and answers `look` and `choose`. The number of spectators governs the rest: the first to
 * join makes the shell take over drags and file dialogs, and the last to leave gives them back.
 * Positions are converted between window and page pixels by the zoom factor on their way through.
 */
import type { Payload } from "../browser/chromium/protocol.ts";
import type { WebContents } from "../browser/contents/web-contents.ts";
import { type Look, type PopupField, startBesidePage } from "./beside-page.ts";
import { createPageCast, type PageCast, type Spectator } from "./page-cast.ts";

export type MouseStep = Omit<Parameters<WebContents["input"]["mouse"]>[0], "x" | "y"> & { x: number; y: number };

/** A page of the client as a person sees and uses it on the live page. Coordinates are in its window's pixels. */
export interface WatchedPage extends Pick<PageCast, "noteDrawn"> {
  join(spectator: Spectator): void;
  leave(spectator: Spectator): void;
  /** Applies the current density of the person's screen. */
  sharpen(): void;
  mouse(step: MouseStep): Promise<void>;
  look(x: number, y: number): Promise<Look | null>;
  choose(value: number | string): void;
  key(...args: Parameters<WebContents["input"]["key"]>): Promise<boolean>;
}

const WORLD = "beside-page";
/** A sharp picture takes several times as long, so it waits for a pause in the person's input. */
const PAUSE_MS = 600;

interface WatchedPageDeps {
  page: WebContents;
  /** How many pixels the person's screen has for each of the page's. */
  density(): number;
  onPopup(field: PopupField): void;
  /** Asks the person for the paths of a file field; none if they cancel. */
  pickFiles(several: boolean): Promise<string[]>;
}

export function createWatchedPage({ page, density, onPopup, pickFiles }: WatchedPageDeps): WatchedPage {
  const { channel, input } = page;
  const cast = createPageCast(channel);
  // Maps a frame's id to the context of our script in it. A new document in the same frame
  // overwrites the entry.
  const worlds = new Map<string, string>();
  let spectators = 0;
  let pause: NodeJS.Timeout | undefined;
  // Data of a drag that the page has begun. While it's set, mouse steps become drag events.
  let dragged: Payload<"Input.dragIntercepted">["data"] | null = null;

  channel.on("Runtime.executionContextCreated", ({ context: { name, uniqueId, auxData } }) => {
    if (name === WORLD) worlds.set((auxData as { frameId: string }).frameId, uniqueId);
  });
  channel.on("Runtime.bindingCalled", ({ name, payload }) => {
    if (name !== "tellShell") return;
    const field: PopupField = JSON.parse(payload);
    const { zoomFactor } = page;
    // The script measures in the page's pixels, so at a zoom factor of 1.5 an x of 100 becomes 150
    // in the window. Input takes the opposite way and is divided.
    for (const side of ["x", "y", "width", "height"] as const) field[side] *= zoomFactor;
    onPopup(field);
  });
  channel.on("Page.fileChooserOpened", async ({ backendNodeId, mode }) => {
    const files = await pickFiles(mode === "selectMultiple");
    // Cancelling leaves the field's present files alone, since an empty list is never sent.
    if (files.length > 0) channel.post("DOM.setFileInputFiles", { files, ...(backendNodeId && { backendNodeId }) });
  });
  channel.on("Input.dragIntercepted", ({ data }) => {
    dragged = data;
  });
  // Naming the world keeps the function out of reach of the page's own scripts. The listeners
  // above are registered first, so that they hear of contexts this script creates.
  channel.post("Runtime.addBinding", { name: "tellShell", executionContextName: WORLD });
  channel.post("Page.addScriptToEvaluateOnNewDocument", {
    source: `(${startBesidePage})()`,
    worldName: WORLD,
    runImmediately: true,
  });

  return {
    noteDrawn: cast.noteDrawn,
    sharpen,
    join(spectator) {
      // Counts before sharpening, because `sharpen` does nothing while there are no spectators.
      if (spectators++ === 0) takeOver(true);
      sharpen();
      cast.join(spectator);
    },
    leave(spectator) {
      cast.leave(spectator);
      // The count goes down before the page is checked, so it's right even for a destroyed page,
      // which must get no further commands.
      if (--spectators > 0 || page.isDestroyed()) return;
      clearTimeout(pause);
      takeOver(false);
      page.present({ density: null });
    },
    async mouse(step) {
      cast.hurry();
      // Scrolling and moving with a button held change the picture a lot. Mere hovering doesn't
      // delay the sharp picture.
      if (step.type === "mouseWheel" || (step.type === "mouseMoved" && step.buttons)) showSoon();
      const place = { x: step.x / page.zoomFactor, y: step.y / page.zoomFactor };
      if (!dragged) return input.mouse({ ...step, ...place });
      const data = dragged;
      const isDropped = step.type === "mouseReleased";
      if (isDropped) dragged = null;
      // A release gives “dragOver” and “drop” at its place; any other step gives “dragEnter” and
      // “dragOver”. The data is cleared at the release, so the next step is ordinary input again.
      for (const type of isDropped ? (["dragOver", "drop"] as const) : (["dragEnter", "dragOver"] as const)) {
        channel.post("Input.dispatchDragEvent", { type, ...place, data });
      }
      // The ordinary release still follows the drop, to end the press with which the drag began.
      if (isDropped) await input.mouse({ ...step, ...place });
    },
    look: (x, y) => call<Look>("look", x / page.zoomFactor, y / page.zoomFactor),
    choose: (value) => void call("choose", value),
    key(...args) {
      cast.hurry();
      showSoon();
      return input.key(...args);
    },
  };

  /** Takes over drags and file dialogs, which Chromium would handle on a screen that nobody sees. */
  function takeOver(enabled: boolean): void {
    channel.post("Input.setInterceptDrags", { enabled });
    channel.post("Page.setInterceptFileChooserDialog", { enabled });
  }

  // Sends smaller pictures while the person is active. At a density of 2, pictures shrink by 2 at
  // once and return to 1 after 600 ms without further input, as each call restarts the timer.
  // Below 2, nothing changes. The timer doesn't keep the process running.
  function showSoon(): void {
    if (density() < 2) return;
    cast.shrink(density());
    clearTimeout(pause);
    pause = setTimeout(cast.shrink, PAUSE_MS, 1).unref();
  }

  function sharpen(): void {
    if (spectators > 0 && !page.isDestroyed()) page.present({ density: density() });
  }

  // Calls a function of our script in the main frame. The context is looked up each time, since
  // navigation replaces it. Null can mean that the script isn't there yet, that the call failed or
  // that it returned nothing.
  async function call<Result>(name: "choose" | "look", ...args: (number | string)[]): Promise<Result | null> {
    const uniqueContextId = worlds.get(page.mainFrame.id);
    if (!uniqueContextId) return null;
    try {
      const { result } = await channel.send("Runtime.callFunctionOn", {
        functionDeclaration: "function (name, ...args) { return besidePage[name](...args); }",
        arguments: [name, ...args].map((value) => ({ value })),
        uniqueContextId,
        returnByValue: true,
      });
      return (result.value as Result) ?? null;
    } catch {
      // The document has just been replaced.
      return null;
    }
  }
}
