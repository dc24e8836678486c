import { pathToFileURL } from "node:url";
import { writeHeapSnapshot } from "node:v8";
import type * as Electron from "electron";
import type { DialogAnswer } from "../system/dialogs.ts";
import { findItem } from "../system/menu-items.ts";
import { createHands } from "./create-hands.ts";
import { measureHeap } from "./measure-heap.ts";
import { createPersonState } from "./person-state.ts";
import { takeOverSystem } from "./take-over-system.ts";

export type Person = ReturnType<typeof createPerson>;

/**
 * Does to the client what a person at the computer can do. It uses only Electron's interface, so it works beside a
 * client in real Electron as well as in this shell. A page is named by its web contents' id, a menu item by the labels
 * or ids that lead to it.
 */
export function createPerson(electron: typeof Electron, { isAlone }: { isAlone: boolean }) {
  const { app, BrowserWindow, clipboard, ClipboardItem, Menu, webContents } = electron;
  const system = takeOverSystem(electron, { isAlone });
  const hands = createHands(pageOf);

  return {
    state: createPersonState(electron, system),
    heap: measureHeap,
    writeHeapSnapshot: (path: string) => void writeHeapSnapshot(path),
    /** The names of the timers, sockets, children and the like that keep the client alive. */
    resources: () => process.getActiveResourcesInfo(),

    openUrl: (url: string) => happen(() => app.emit("open-url", { preventDefault() {} }, url)),
    activate: () => happen(() => app.emit("activate")),
    copyText: (text: string) => clipboard.writeText(text),
    copyFiles: (...files: string[]) =>
      clipboard.write([
        new ClipboardItem({ "text/uri-list": files.map((file) => pathToFileURL(file).href).join("\n") }),
      ]),
    copyPicture: (png: string) =>
      clipboard.write([
        new ClipboardItem({ "image/png": new Blob([Buffer.from(png, "base64")], { type: "image/png" }) }),
      ]),

    chooseMenuItem: (...path: string[]) => choose(findItem(Menu.getApplicationMenu()?.items ?? [], path)),
    /** Chooses an item of the open context menu. */
    chooseOpenMenuItem(...path: string[]) {
      const item = findItem(system.openMenu()?.items ?? [], path);
      system.closeMenu(() => choose(item));
    },
    dismissMenu: () => system.closeMenu(() => {}),
    /** Answers the oldest open dialog, or the next one to come when none is open. */
    answerDialog: (answer: DialogAnswer) => system.dialogs.answer(answer),
    /** Clicks on one of the notification's actions or, if none is given, on the notification itself. */
    clickNotification: (id: number, action?: string | null) => system.clickNotification(id, action ?? null),

    /** Presses the window's close button. */
    closeWindow: (id: number) => happen(() => windowOf(id).close()),
    /** A PNG in Base64. */
    picture: async (id: number) => (await windowOf(id).webContents.capturePage()).toPNG().toString("base64"),
    focusWindow: (id: number) => windowOf(id).focus(),
    /** Drags the window to a place or size, as far as the window allows it. */
    placeWindow: (id: number, bounds: Partial<Electron.Rectangle>) => happen(() => windowOf(id).setBounds(bounds)),

    evaluate: (page: number, code: string): Promise<unknown> => pageOf(page).executeJavaScript(code, true),
    ...hands,
    /** Ends the page's process, as a crash does. */
    crashPage: (page: number) =>
      void pageOf(page)
        .loadURL("chrome://crash")
        .catch(() => {}),
  };

  function choose(item: Electron.MenuItem): void {
    happen(() => item.click({}, BrowserWindow.getFocusedWindow(), webContents.getFocusedWebContents()));
  }

  function windowOf(id: number): Electron.BrowserWindow {
    const found = BrowserWindow.fromId(id);
    if (!found) throw new Error(`No window ${id}.`);
    return found;
  }

  function pageOf(id: number): Electron.WebContents {
    const found = webContents.fromId(id);
    if (!found) throw new Error(`No page ${id}.`);
    return found;
  }
}

/** Deferred, so that the caller gets its answer even when the client ends at once. */
function happen(event: () => unknown): void {
  setImmediate(event);
}
