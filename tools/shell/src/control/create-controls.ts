import { writeHeapSnapshot } from "node:v8";
import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { PlatformDisplay } from "../../../../apps/desktop/src/platform/system.ts";
import { callClient } from "../call-client.ts";
import type { Outside } from "../electron.ts";
import type { DialogAnswer } from "../system/dialogs.ts";
import type { PowerChange } from "../system/power.ts";
import { readDesktopState } from "./desktop-state.ts";
import { measureHeap } from "./measure-heap.ts";

/** How the computer stands; what is left out stays. */
export interface Surroundings {
  darkMode?: boolean;
  displays?: PlatformDisplay[];
  encryptionAvailable?: boolean;
  idleSeconds?: number;
}

export type Controls = ReturnType<typeof createControls>;

/**
 * What a person at the computer, or the system, does to the client. A page is named by its web contents' id, a menu item
 * by the labels or ids that lead to it.
 */
export function createControls(outside: Outside) {
  const { app, browser, clipboard, dialogs, menus, notifications, power, safeStorage, screens, theme, trays } = outside;

  return {
    state: () => readDesktopState(outside),
    heap: measureHeap,
    writeHeapSnapshot: (path: string) => void writeHeapSnapshot(path),
    /** What keeps the client alive: a name for each timer, socket, child and the like. */
    resources: () => process.getActiveResourcesInfo(),

    setSurroundings({ darkMode, displays, encryptionAvailable, idleSeconds }: Surroundings) {
      if (darkMode !== undefined) theme.setSystemDark(darkMode);
      if (displays) screens.setDisplays(displays);
      if (encryptionAvailable !== undefined) safeStorage.setAvailable(encryptionAvailable);
      if (idleSeconds !== undefined) power.setIdleSeconds(idleSeconds);
    },
    changePower: (change: PowerChange) => callClient(() => power.change(change)),
    openUrl: (url: string) => callClient(() => app.openUrl(url)),
    activate: () => callClient(app.activate),
    copyText: (text: string) => clipboard.write({ text }),
    copyFiles: (...files: string[]) => clipboard.write({ files }),
    copyPicture: (png: string) => clipboard.write({ png: Buffer.from(png, "base64") }),

    chooseMenuItem: (...path: string[]) => menus.choose(menus.applicationMenu(), path),
    /** In the context menu that stands open. */
    chooseOpenMenuItem: (...path: string[]) => menus.chooseOpen(path),
    dismissMenu: () => menus.dismiss(),
    /** Opens its menu, if it has one. */
    clickTray() {
      const { click } = tray();
      callClient(click);
    },

    /** Answers the oldest open dialog, or the next one to come when none is open. */
    answerDialog: (answer: DialogAnswer) => dialogs.answer(answer),
    /** Without an action, a click on the notification itself. */
    clickNotification(id: number, action?: string | null) {
      const shown = notification(id);
      if (action == null) return callClient(() => shown.emit("click", {}));
      const index = shown.options.actions?.findIndex(({ text }) => text === action) ?? -1;
      if (index < 0) throw new Error(`The notification has no action "${action}".`);
      callClient(() => shown.emit("action", {}, index));
    },
    closeNotification(id: number) {
      const closed = notification(id);
      callClient(() => closed.close());
    },

    /** Presses the window's close button. */
    closeWindow(id: number) {
      const closed = window(id);
      callClient(() => closed.close());
    },
    focusWindow: (id: number) => window(id).focus(),
    /** Drags the window to a place or size, as far as it lets itself. */
    placeWindow(id: number, bounds: Partial<Rectangle>) {
      const placed = window(id);
      callClient(() => placed.setBounds(bounds));
    },
    /** A PNG in Base64: the window's page with its visible views over it. */
    picture: async (windowId: number) => (await browser.picture(windowId)).toString("base64"),

    evaluate: (page: number, code: string): Promise<unknown> => contents(page).executeJavaScript(code, true),
    click: browser.input.click,
    type: browser.input.type,
    /** Keys as in "Control+Shift+V"; a menu's accelerator gets those that the page leaves. */
    async press(page: number, keys: string) {
      if (await browser.input.press(page, keys)) menus.pressKeys(keys);
    },
    drop: browser.input.drop,
    /** Ends the page's process, as a crash does. */
    crashPage: (page: number) =>
      void contents(page)
        .loadURL("chrome://crash")
        .catch(() => {}),
    inspectorUrl: (page: number) => browser.inspectorUrl(page),
  };

  function window(id: number) {
    const found = browser.BrowserWindow.getAllWindows().find((candidate) => candidate.id === id);
    if (!found) throw new Error(`No window ${id}.`);
    return found;
  }

  function contents(id: number) {
    const found = browser.webContents.fromId(id);
    if (!found) throw new Error(`No page ${id}.`);
    return found;
  }

  function notification(id: number) {
    const found = notifications.shown().find((candidate) => candidate.id === id);
    if (!found) throw new Error(`No notification ${id} is shown.`);
    return found;
  }

  function tray(): { click(): void } {
    const found = trays.all()[0];
    if (!found) throw new Error("There is no tray icon.");
    return found;
  }
}
