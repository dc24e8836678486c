/*
 * Shows a client's page on a canvas and turns mouse, wheel and drop events into messages with
 * positions relative to that canvas. Pictures pass through a promise chain that draws them in
 * order and acknowledges each through `noteDrawn`. The canvases share `held`, the one on which a
 * button was pressed, so that listeners on the window can send it the rest of a drag. Moves
 * without a button also ask the client for the cursor and tooltip.
 */
import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import { el, place } from "./dom.ts";
import { giveFiles } from "./give-files.ts";
import type { Link } from "./link.ts";
import { IS_MAC } from "./read-key.ts";

export interface PageCanvas {
  element: HTMLCanvasElement;
  move(bounds: Rectangle): void;
  draw(picture: Blob): void;
}

/**
 * In the order of the numbers in `MouseEvent.button`.
 */
const BUTTONS = ["left", "middle", "right", "back", "forward"] as const;
/** Pixels for each line, the unit in which some browsers report the wheel. */
const LINE = 20;

let held: { mouse(event: MouseEvent, type: "mouseMoved" | "mouseReleased"): void } | null = null;
for (const [name, type] of [["mousemove", "mouseMoved"] as const, ["mouseup", "mouseReleased"] as const]) {
  addEventListener(name, (event) => {
    // A drag goes on outside of the client's page, and outside of the browser's window.
    const canvas = held;
    // Cleared before the event is sent, which is why `canvas` keeps the reference: the release
    // still reaches the canvas of the press.
    if (type === "mouseReleased") held = null;
    canvas?.mouse(event, type);
  });
}

/** Draws the pictures of a client's page, and sends it the mouse's events. */
export function createPageCanvas(id: number, link: Link, onPress: (event: MouseEvent) => void): PageCanvas {
  const element = el("canvas");
  element.dataset.page = String(id);
  const context = element.getContext("2d");
  // The tail of the chain. Decoding takes a varying time, and without the chain a small later
  // picture could be overtaken by an older one.
  let drawing = Promise.resolve();
  let isLooking = false;
  // Set at the press and kept until the next one, so the drag and the release name the same
  // button, even if Control is let go first.
  let isRightClick = false;

  const self = { mouse };
  element.onmousedown = (event) => {
    event.preventDefault();
    held = self;
    // On a Mac, Control+click is a right click.
    isRightClick = IS_MAC && event.ctrlKey && event.button === 0;
    onPress(event);
    mouse(event, "mousePressed");
  };
  element.onmousemove = (event) => {
    // During a drag the window's listener sends the move, and this one would send it twice.
    if (!held) mouse(event, "mouseMoved");
    if (!event.buttons) void look(event);
  };
  element.onmouseleave = () => {
    element.title = "";
  };
  element.oncontextmenu = (event) => event.preventDefault();
  // Browsers allow a drop only where dragover is cancelled.
  element.ondragover = (event) => event.preventDefault();
  element.ondrop = async (event) => {
    event.preventDefault();
    // Measured before waiting for the files, as the canvas may move in the meantime.
    const { left, top } = element.getBoundingClientRect();
    const paths = await giveFiles(event.dataTransfer?.files ?? [], link);
    if (paths.length > 0) link.post("drop", id, event.clientX - left, event.clientY - top, paths);
  };
  element.addEventListener(
    "wheel",
    (event) => {
      event.preventDefault();
      // Three lines become 60 pixels.
      const unit = event.deltaMode === 0 ? 1 : LINE;
      mouse(event, "mouseWheel", { deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
    },
    { passive: false },
  );

  return {
    element,
    move(bounds) {
      place(element, bounds);
      sharpen();
    },
    draw(picture) {
      drawing = drawing
        .then(async () => {
          const bitmap = await createImageBitmap(picture);
          // Setting a canvas's size clears it even if the value is the same, so it is set only on
          // a change.
          if (element.width !== bitmap.width) element.width = bitmap.width;
          if (element.height !== bitmap.height) element.height = bitmap.height;
          // Transparent parts of the new picture would otherwise let the old one show through.
          context?.clearRect(0, 0, bitmap.width, bitmap.height);
          context?.drawImage(bitmap, 0, 0);
          bitmap.close();
          sharpen();
        })
        .catch(() => {})
        .then(whenSeen)
        .then(() => link.noteDrawn(id));
    },
  };

  /** Draws a picture of the right size without smoothing, which would blur it if it lies between two screen pixels. */
  function sharpen(): void {
    // The product can be fractional: 801 CSS pixels at a density of 1.5 make 1201.5, which still
    // counts as exact for a picture 1201 wide.
    const isExact = Math.abs(element.clientWidth * devicePixelRatio - element.width) < 1;
    element.style.imageRendering = isExact ? "pixelated" : "";
  }

  function mouse(event: MouseEvent, type: MouseType, wheel = {}): void {
    const { left, top } = element.getBoundingClientRect();
    const { detail: clickCount } = event;
    // For Control+click on a Mac, button 0 with `buttons` 1 becomes 2 and 2. After the release
    // `buttons` is 0 and stays 0.
    const { button: used, buttons } = isRightClick ? { button: 2, buttons: event.buttons && 2 } : event;
    // Chromium selects and drags only if the move names the held button.
    const button = type === "mouseMoved" || type === "mouseWheel" ? (buttons & 1 ? "left" : "none") : BUTTONS[used];
    // During a drag outside the canvas, these can be negative or exceed its size.
    const place = { x: event.clientX - left, y: event.clientY - top };
    link.post("mouse", id, { type, ...place, button, buttons, clickCount, modifiers: readModifiers(event), ...wheel });
  }

  async function look({ clientX, clientY }: MouseEvent): Promise<void> {
    // Moves that come during a pending request are dropped, so there is at most one request per
    // canvas at a time.
    if (isLooking) return;
    isLooking = true;
    const { left, top } = element.getBoundingClientRect();
    const look = await link.call("look", id, clientX - left, clientY - top).catch(() => null);
    // Reached after a failure too, because the `catch` turns it into null. Otherwise one lost
    // connection would end all later requests.
    isLooking = false;
    element.style.cursor = look?.cursor ?? "default";
    element.title = look?.title ?? "";
  }
}

type MouseType = "mouseMoved" | "mousePressed" | "mouseReleased" | "mouseWheel";

/**
 * One bit for each key, so Control+Shift gives 2 + 8 = 10.
 */
function readModifiers({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return Number(altKey) + Number(ctrlKey) * 2 + Number(metaKey) * 4 + Number(shiftKey) * 8;
}

/** Waits until the tab is visible: nobody needs pictures before that. */
function whenSeen(): Promise<void> | undefined {
  // Holds back only the acknowledgement and the pictures queued after it: the current one is
  // already drawn.
  if (document.visibilityState === "visible") return undefined;
  return new Promise((resolve) => document.addEventListener("visibilitychange", () => resolve(), { once: true }));
}
