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
 * What a person at the computer does to the client, with nothing but Electron's interface: loaded beside the client, it works
 * in Electron as it does here. A page is named by its web contents' id, a menu item by the labels or ids that lead to it.
 */
export function createPerson(electron: typeof Electron, { isAlone }: { isAlone: boolean }) {
  const { app, BrowserWindow, clipboard, ClipboardItem, Menu, webContents } = electron;
  const system = takeOverSystem(electron, { isAlone });
  const hands = createHands(pageOf);

  return {
    state: createPersonState(electron, system),
    heap: measureHeap,
    writeHeapSnapshot: (path: string) => void writeHeapSnapshot(path),
    /** What keeps the client alive: a name for each timer, socket, child and the like. */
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
    /** In the context menu that stands open. */
    chooseOpenMenuItem(...path: string[]) {
      const item = findItem(system.openMenu()?.items ?? [], path);
      system.closeMenu(() => choose(item));
    },
    dismissMenu: () => system.closeMenu(() => {}),
    /** Answers the oldest open dialog, or the next one to come when none is open. */
    answerDialog: (answer: DialogAnswer) => system.dialogs.answer(answer),
    /** Without an action, a click on the notification itself. */
    clickNotification: (id: number, action?: string | null) => system.clickNotification(id, action ?? null),

    /** Presses the window's close button. */
    closeWindow: (id: number) => happen(() => windowOf(id).close()),
    /** A PNG in Base64. */
    picture: async (id: number) => (await windowOf(id).webContents.capturePage()).toPNG().toString("base64"),
    focusWindow: (id: number) => windowOf(id).focus(),
    /** Drags the window to a place or size, as far as it lets itself. */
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

/** Whoever asked for it has an answer also when the client ends at once. */
function happen(event: () => unknown): void {
  setImmediate(event);
}
