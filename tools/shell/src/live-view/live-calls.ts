import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { ClipboardContent } from "../browser/browser-host.ts";
import { type KeyPress, nameKeys } from "../browser/input/keys.ts";
import { CLOCK_GAP_MS, pressTime } from "../browser/input/page-input.ts";
import type { Window } from "../browser/window/window.ts";
import { callClient } from "../call-client.ts";
import type { Controls } from "../control/create-controls.ts";
import type { Outside } from "../electron.ts";
import type { DialogAnswer } from "../system/dialogs.ts";
import { findItem, type MenuPath } from "../system/menu-items.ts";
import { bringIntoReach } from "./arrange-windows.ts";
import { createFolder, listFolder } from "./folders.ts";
import type { GivenFiles } from "./given-files.ts";
import { pagesOf } from "./scene.ts";
import type { MouseStep, WatchedPage } from "./watched-page.ts";

export interface Viewport {
  width: number;
  height: number;
  /** The height of a window's title bar. */
  titleBar: number;
  /** Physical pixels for each CSS pixel. */
  density: number;
}

export interface LiveCallsDeps {
  outside: Outside;
  controls: Controls;
  givenFiles: GivenFiles;
  windows(): Window[];
  watched(page: number): WatchedPage;
  onViewport(viewport: Viewport): void;
  onClipboard(content: ClipboardContent): void;
}

export type LiveCalls = ReturnType<typeof createLiveCalls>;

/** What a person at the live page can do. */
export function createLiveCalls(deps: LiveCallsDeps) {
  const { outside, controls, givenFiles, windows, watched, onViewport, onClipboard } = deps;
  const { app, browser, dialogs, menus, notifications, screens, trays } = outside;
  const { changePower, setSurroundings } = controls;

  return {
    ...{ changePower, setSurroundings },
    activate: () => callClient(app.activate),
    dismissMenu: () => menus.dismiss(),
    /** Clicks on one of the notification's actions or, if none is given, on the notification itself. */
    clickNotification: (id: number, action?: string | null) =>
      callClient(() => notifications.find(id)?.answer(action ?? null)),
    closeNotification: (id: number) => callClient(() => notifications.find(id)?.close()),
    setViewport: onViewport,

    async mouse(page: number, step: MouseStep) {
      // Backdated: pages must see that a press came before the focus that it caused, even if Chromium's clock is ahead.
      const timestamp = pressTime() - CLOCK_GAP_MS / 1000;
      if (step.type === "mousePressed" && !focusPage(page)) return;
      // Drops moves over an unfocused window: Chromium would focus its page, and approval windows then ignore clicks.
      if (step.type === "mouseMoved" && isBehind(page)) return;
      await watched(page).mouse({ ...step, timestamp });
    },
    look: (page: number, x: number, y: number) => watched(page).look(x, y),
    choose: (page: number, value: number | string) => watched(page).choose(value),

    async key(type: "keyDown" | "keyUp", key: KeyPress, isRepeated: boolean) {
      const page = focusedPage();
      if (!page) return;
      const isLeft = await watched(page.id).key(type, key, isRepeated);
      if (isLeft && !browser.personal.focusedPage()) menus.pressKeys(nameKeys(key));
    },
    /** Shows text that an input method is still composing, for example in Japanese. */
    compose(text: string) {
      const end = text.length;
      focusedPage()?.channel.post("Input.imeSetComposition", { text, selectionStart: end, selectionEnd: end });
    },
    insertText: (text: string) => focusedPage()?.channel.post("Input.insertText", { text }),
    /** Puts on the client's clipboard what the person copied elsewhere. */
    bringClipboard: ({ text, png, files = [] }: { text?: string; png?: string; files?: string[] }) =>
      onClipboard({
        ...(text && { text }),
        ...(png && { png: Buffer.from(png, "base64") }),
        ...(files.length && { files }),
      }),
    whereToGive: () => givenFiles.start,
    async drop(id: number, x: number, y: number, paths: string[]) {
      const zoom = browser.webContents.fromId(id)?.zoomFactor ?? 1;
      await browser.input.drop(id, { x: x / zoom, y: y / zoom }, paths);
    },

    chooseMenuItem(path: MenuPath) {
      const items = menus.applicationMenu();
      const foreign = browser.personal.windows().find((window) => window.isFocused());
      // "Close" closes the personal browser's window. All other items are for the client, so it gets the focus back.
      if (foreign && findItem(items, path).role === "close") return foreign.close();
      if (foreign) browser.personal.leave();
      menus.choose(items, path);
    },
    chooseOpenMenuItem: (path: MenuPath) => menus.chooseOpen(path),
    clickTray: (tray: number) => trays.all()[tray]?.click(),

    answerDialog: (id: number, answer: DialogAnswer) => dialogs.answer(answer, id),
    listFolder,
    createFolder,

    focusWindow: (id: number) => windowOf(id).focus(),
    /** Returns the bounds that the window has taken, which its minimum size may have changed. */
    placeWindow(id: number, bounds: Partial<Rectangle>): Rectangle {
      windowOf(id).setBounds(bounds);
      return windowOf(id).getBounds();
    },
    closeWindow: (id: number) => windowOf(id).close(),
    minimizeWindow: (id: number) => windowOf(id).minimize(),
    /** Maximises the window, or restores it. */
    zoomWindow(id: number) {
      const window = windowOf(id);
      if (!window.isMaximized()) return window.maximize();
      window.restore();
      bringIntoReach(window, screens.screen.getPrimaryDisplay().workArea);
    },
    showWindow: (id: number) => windowOf(id).show(),
    goBack: (id: number) => windowOf(id).webContents.channel.post("Runtime.evaluate", { expression: "history.back()" }),
    reload: (id: number) => windowOf(id).webContents.reload(),
  };

  function windowOf(id: number): Window {
    const found = windows().find((window) => window.id === id);
    if (!found) throw new Error(`No window ${id}.`);
    return found;
  }

  function focusedPage() {
    const page = browser.personal.focusedPage() ?? browser.webContents.getFocusedWebContents();
    return page as ReturnType<typeof browser.personal.focusedPage>;
  }

  /** Whether another window has the focus. */
  function isBehind(id: number): boolean {
    const focused = windows().find((window) => window.isFocused());
    return !!focused && !pagesOf(focused).some(({ page }) => page.id === id);
  }

  /** Focuses the page and its window. Returns false if it isn't shown, or a modal window has to be answered first. */
  function focusPage(id: number): boolean {
    const window = windows().find((candidate) => pagesOf(candidate).some(({ page }) => page.id === id));
    if (!window) return false;
    const modal = windows().find((other) => other.isVisible() && other.abilities().modal && isParent(window, other));
    if (modal) {
      // The modal window may be minimised.
      modal.show();
      return false;
    }
    window.focus();
    pagesOf(window)
      .find(({ page }) => page.id === id)
      ?.page.focus();
    return true;
  }

  function isParent(window: Window, child: Window): boolean {
    return child.abilities().parent === window.id;
  }
}
