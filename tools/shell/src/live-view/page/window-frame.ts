/*
 * Builds the frame around a window's pages and keeps it in step with the scenes passed to
 * `update`. Buttons, presses and drags go out over the link by the window's id, while the latest
 * scene window, kept in `now`, decides what a press may do. A drag places the frame at once
 * without waiting for an answer, and until it ends the bounds in arriving scenes are ignored.
 * Canvases live in a map by page id, so a page keeps its canvas from one scene to the next.
 */
import type { Rectangle } from "../../../../../apps/desktop/src/platform/events.ts";
import type { SceneWindow } from "../scene.ts";
import { el, type IconName, icon, place } from "./dom.ts";
import type { Link } from "./link.ts";
import { createPageCanvas, type PageCanvas } from "./page-canvas.ts";

export interface WindowFrame {
  element: HTMLElement;
  update(window: SceneWindow): void;
  canvas(page: number): PageCanvas | undefined;
}

/** The edges and corners by which a person resizes the window, named after the sides that they move. */
const EDGES = ["n", "s", "e", "w", "ne", "nw", "se", "sw"];

/** A window: its pages in a frame by which a person moves, sizes and closes it. */
export function createWindowFrame(id: number, link: Link, onPress: (event: MouseEvent) => void): WindowFrame {
  const canvases = new Map<number, PageCanvas>();
  const title = el("span", { className: "title" });
  const button = (name: IconName, label: string, run: () => void) =>
    el("button", { className: "tool", title: label, ariaLabel: label, onclick: run }, icon(name));
  const back = button("back", "Back", () => link.post("goBack", id));
  const reload = button("reload", "Reload", () => link.post("reload", id));
  const minimize = button("minimize", "Minimize", () => link.post("minimizeWindow", id));
  const zoom = button("maximize", "Maximize", () => link.post("zoomWindow", id));
  const bar = el(
    "header",
    { className: "title-bar" },
    back,
    reload,
    title,
    minimize,
    zoom,
    button("close", "Close", () => link.post("closeWindow", id)),
  );
  const pages = el("div", { className: "pages" });
  const edges = EDGES.map((side) => el("i", { className: `edge ${side}` }));
  const element = el("section", { className: "window" }, bar, pages, ...edges);
  let now: SceneWindow | null = null;
  /** The window's bounds while the person drags it. */
  let inHand: Rectangle | null = null;

  bar.onmousedown = (event) => {
    // A press on a button bubbles up to the bar. Without this check, it would also start a drag or
    // count towards a double click.
    if (event.target instanceof Element && event.target.closest("button")) return;
    link.post("focusWindow", id);
    // The second press of a double click has a detail of 2, so it zooms instead of starting
    // another drag. A maximized window can't be dragged, but a press still focuses it.
    if (event.detail === 2 && now?.maximizable) link.post("zoomWindow", id);
    else if (!now?.maximized) drag(event, (start, dx, dy) => ({ ...start, x: start.x + dx, y: start.y + dy }));
  };
  for (const [index, edge] of edges.entries()) {
    const side = EDGES[index]!;
    edge.onmousedown = (event) => drag(event, (start, dx, dy) => resize(start, side, dx, dy));
  }

  return {
    element,
    canvas: (page) => canvases.get(page),
    update(window) {
      now = window;
      // Only windows of the person's own browser have an address, which then takes the title's
      // place. The title remains as the accessible name.
      title.textContent = window.address ?? window.title;
      element.ariaLabel = window.title;
      element.classList.toggle("focused", window.focused);
      element.classList.toggle("flashing", window.flashing);
      element.classList.toggle("foreign", window.address !== undefined);
      element.classList.toggle("loading", window.loading);
      element.classList.toggle("filling", window.maximized || window.fullScreen);
      element.classList.toggle("frameless", !window.frame);
      element.classList.toggle("fixed", !window.resizable || window.maximized || window.fullScreen);
      element.hidden = window.minimized;
      bar.hidden = window.fullScreen || !window.frame;
      back.hidden = reload.hidden = window.address === undefined;
      minimize.hidden = !window.minimizable;
      zoom.hidden = !window.maximizable;
      zoom.replaceChildren(icon(window.maximized ? "restore" : "maximize"));
      zoom.title = zoom.ariaLabel = window.maximized ? "Restore" : "Maximize";
      pages.style.backgroundColor = window.color;
      // During a drag, a scene may still carry bounds from before the last mouse move, and would
      // pull the frame back.
      if (!inHand) place(element, window.bounds);
      showPages(window);
    },
  };

  function showPages(window: SceneWindow): void {
    // Canvases of vanished pages go first, so that the indexes compared below count only pages
    // that are still shown.
    for (const [page, canvas] of canvases) {
      if (window.pages.some(({ id: shown }) => shown === page)) continue;
      canvas.element.remove();
      canvases.delete(page);
    }
    for (const [index, { id: page, ...bounds }] of window.pages.entries()) {
      const canvas = canvases.get(page) ?? createPageCanvas(page, link, onPress);
      canvases.set(page, canvas);
      // The order of the elements is the stacking order, so it has to match the scene's. An
      // element already in its place isn't touched. With children 5, 7 and pages 7, 5, canvas 7
      // moves before 5, and then 5 is already right.
      if (pages.children[index] !== canvas.element) pages.insertBefore(canvas.element, pages.children[index] ?? null);
      canvas.move(bounds);
    }
  }

  function drag(event: MouseEvent, move: (start: Rectangle, dx: number, dy: number) => Rectangle): void {
    if (!now || event.button !== 0) return;
    event.preventDefault();
    // The bounds and the mouse position at the press stay the base of the whole drag, even though
    // `update` replaces `now` meanwhile.
    const { bounds } = now;
    const { clientX, clientY } = event;
    document.body.classList.add("dragging");
    const follow = (next: MouseEvent) => {
      // The title bar must stay within reach, wherever the mouse goes outside of the page.
      const x = Math.max(0, Math.min(next.clientX, innerWidth));
      // Measured from the press and not from the previous event, so limits and rounding don't add
      // up. Pressed at 100 and moved to 130, a window that started at x 40 stands at 70.
      inHand = move(bounds, x - clientX, next.clientY - clientY);
      // With a bar 30 pixels high in an area of 800, a y of -20 becomes 30, and one of 900 becomes
      // 800.
      inHand.y = Math.max(bar.offsetHeight, Math.min(inHand.y, element.offsetParent!.clientHeight));
      place(element, inHand);
      link.post("placeWindow", id, inHand);
    };
    const release = async () => {
      removeEventListener("mousemove", follow);
      document.body.classList.remove("dragging");
      // Still null if the mouse never moved, so a plain click places nothing. Clearing `inHand`
      // before the call lets scenes position the frame again. If the call fails, the frame stays
      // put until the next update.
      const wanted = inHand;
      inHand = null;
      // Shows the size that the window really got: a minimum size may have kept it larger.
      const placed = wanted && (await link.call("placeWindow", id, wanted).catch(() => null));
      if (placed) place(element, placed);
    };
    // Listens on the whole page, because the mouse can leave the bar or a thin edge while the
    // button is down.
    addEventListener("mousemove", follow);
    addEventListener("mouseup", release, { once: true });
  }
}

/**
 * Moves the named sides and leaves the opposite ones where they are. Dragging “w” by 30 turns x
 * 100 and width 400 into 130 and 370, so the right side stays at 500. A corner such as “nw”
 * matches both of its letters. No minimum size is applied here.
 */
function resize({ x, y, width, height }: Rectangle, side: string, dx: number, dy: number): Rectangle {
  return {
    x: side.includes("w") ? x + dx : x,
    y: side.includes("n") ? y + dy : y,
    width: width + (side.includes("e") ? dx : side.includes("w") ? -dx : 0),
    height: height + (side.includes("s") ? dy : side.includes("n") ? -dy : 0),
  };
}
