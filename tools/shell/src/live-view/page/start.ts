import type { LiveNews } from "../create-stage.ts";
import type { Scene } from "../scene.ts";
import { createDialogs } from "./dialogs.ts";
import { el } from "./dom.ts";
import { createKeyboard } from "./keyboard.ts";
import { openLink } from "./link.ts";
import { openMenu } from "./menu.ts";
import { choose, createMenuBar } from "./menu-bar.ts";
import { createNotice } from "./notice.ts";
import { createNotifications } from "./notifications.ts";
import { openPopupField } from "./popup-field.ts";
import { createStatusArea } from "./status-area.ts";
import { createWindowFrame, type WindowFrame } from "./window-frame.ts";

const TITLE_BAR = 34;

const byId = (id: string) => document.getElementById(id)!;
const desk = byId("desk");
const frames = new Map<number, WindowFrame>();
const notice = createNotice(byId("notice"), () => link);
let run: number | null = null;
let name = document.title;
let pointer = { x: 0, y: 0 };
let clientMenu: { id: number; close(): void } | null = null;

const link = openLink({ onOpen: tellViewport, onNews: receive, onPicture: draw, onLost: () => notice.showLost() });
const keyboard = createKeyboard(byId("keys") as HTMLTextAreaElement, link);
const parts = [
  createMenuBar(byId("menus"), link),
  createStatusArea(byId("status"), link),
  createNotifications(byId("notifications"), link),
  createDialogs(link, keyboard.take),
  showWindows,
  showOpenMenu,
  notice.showComputer,
];

byId("empty").append(
  el("p", {}, "No window is open."),
  el("button", { className: "push", onclick: () => link.post("activate") }, "Open one"),
);
new ResizeObserver(tellViewport).observe(desk);
addEventListener("mousemove", ({ clientX, clientY }) => {
  pointer = { x: clientX, y: clientY };
});
let pressed: Element | null = null;
for (const type of ["mousedown", "click", "dblclick"] as const) addEventListener(type, dropStrayClick, true);
// Buttons work without taking the keyboard focus from the client.
addEventListener("mousedown", (event) => {
  if (!(event.target as Element).closest("dialog, .menu-layer, .title")) event.preventDefault();
});
// Keeps the browser on this page: the mouse's "Back" and "Forward" would leave it, and so would a dropped file.
addEventListener("mouseup", (event) => event.button > 2 && event.preventDefault());
for (const type of ["dragover", "drop"]) addEventListener(type, (event) => event.preventDefault());
for (const event of ["click", "focus"]) addEventListener(event, giveKeysBack);
// Of several people's pages, the one that gets the focus last sets the size of the client's screen.
addEventListener("focus", tellViewport);
giveKeysBack();

function giveKeysBack(): void {
  const isUnused = document.activeElement === document.body && getSelection()?.isCollapsed;
  if (isUnused) keyboard.take();
}

/** Drops the second of two quick clicks if it hits another element: that may have appeared only after the first one. */
function dropStrayClick(event: MouseEvent): void {
  const { detail: count, type } = event;
  const target = (event.target as Element).closest("button, canvas, .title-bar, dialog");
  if (type === "mousedown" && count === 1) pressed = target;
  // Outside of the client's pages, a third click counts again: people close several notifications by quick clicks.
  if (count < 2 || target === pressed || (count > 2 && target?.nodeName !== "CANVAS")) return;
  // The first click only closed a menu, so the second one counts as the first.
  if (!pressed) return void Object.defineProperty(event, "detail", { value: count - 1 });
  event.preventDefault();
  event.stopImmediatePropagation();
}

function tellViewport(): void {
  const { clientWidth: width, clientHeight: height } = desk;
  link?.post("setViewport", { width, height, titleBar: TITLE_BAR, density: devicePixelRatio });
}

function receive(news: LiveNews): void {
  if ("scene" in news) {
    run ??= news.run;
    if (run === news.run) show(news.scene);
    // The restarted client may have a newer version of this page.
    else location.reload();
  } else if ("popup" in news) {
    const canvas = findCanvas(news.page);
    if (canvas) openPopupField(news.popup, news.page, canvas.element, link);
  } else if ("copied" in news) keyboard.noteCopied(news.copied);
  else if ("ended" in news) end(news.ended);
}

function end(how: "quit" | "restart"): void {
  if (how === "restart") {
    notice.showLost(`${name} restarts…`);
  } else {
    link.close();
    notice.showQuit(name);
  }
}

function show(scene: Scene): void {
  name = scene.name;
  document.title = scene.windows.findLast((window) => window.address === undefined)?.title || name;
  document.documentElement.dataset.theme = scene.dark ? "dark" : "light";
  for (const part of parts) part(scene);
  giveKeysBack();
}

function showWindows({ windows }: Scene): void {
  for (const [id, frame] of frames) {
    if (windows.some((window) => window.id === id)) continue;
    frame.element.remove();
    frames.delete(id);
  }
  for (const [index, window] of windows.entries()) {
    const frame = frames.get(window.id) ?? createWindowFrame(window.id, link, (event) => keyboard.take(placeOf(event)));
    if (!frames.has(window.id)) byId("windows").append(frame.element);
    frames.set(window.id, frame);
    frame.element.style.zIndex = String(index + 1);
    frame.update(window);
  }
  byId("empty").hidden = windows.some(({ minimized }) => !minimized);
}

/** Shows a menu that the client opens. If the client names no place for it, the menu opens at the pointer. */
function showOpenMenu({ openMenu: menu, windows }: Scene): void {
  if (!menu) {
    clientMenu?.close();
    clientMenu = null;
    return;
  }
  if (clientMenu?.id === menu.id) return;
  const window = windows.find(({ focused }) => focused);
  const corner = window && menu.place && frames.get(window.id)?.element.getBoundingClientRect();
  const close = openMenu({
    entries: menu.items,
    at: corner && menu.place ? { x: corner.x + menu.place.x, y: corner.y + menu.place.y } : pointer,
    onChoose: (path) => void choose(link, menu.items, path, () => link.post("chooseOpenMenuItem", path)),
    onClose: (isChosen) => isChosen || clientMenu?.id !== menu.id || link.post("dismissMenu"),
  });
  clientMenu = { id: menu.id, close };
}

function draw(page: number, picture: Blob): void {
  const canvas = findCanvas(page);
  if (canvas) canvas.draw(picture);
  else link.noteDrawn(page);
}

function findCanvas(page: number) {
  for (const frame of frames.values()) {
    const canvas = frame.canvas(page);
    if (canvas) return canvas;
  }
  return undefined;
}

function placeOf({ clientX: x, clientY: y }: MouseEvent): { x: number; y: number } {
  return { x, y };
}
