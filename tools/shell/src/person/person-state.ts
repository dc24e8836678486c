/*
 * Builds a snapshot of the client from Electron's live objects and from what the taken-over system
 * has collected. The function that `createPersonState` returns reads all of it anew at each call,
 * and the helpers below reduce windows, pages and menu items to plain fields. Pages are named by
 * their web contents' id, which links a window and its views to the entries in `pages`.
 */
import type * as Electron from "electron";
import type { TakenSystem } from "./take-over-system.ts";

export type DesktopState = Awaited<ReturnType<ReturnType<typeof createPersonState>>>;

/** Everything that a person could see, as plain data. */
export function createPersonState(electron: typeof Electron, system: TakenSystem) {
  const { app, BrowserWindow, clipboard, Menu, webContents } = electron;
  return async () => {
    const openMenu = system.openMenu();
    // The clipboard is the only thing to wait for. What follows is read without another pause, so
    // windows, pages and dialogs show the same moment.
    const [text, hasPicture] = await Promise.all([clipboard.readText(), clipboard.has("image/png")]);
    return {
      app: { pid: process.pid, userData: app.getPath("userData") },
      windows: BrowserWindow.getAllWindows().map(describeWindow),
      pages: webContents.getAllWebContents().map(describePage),
      menu: describeMenu(Menu.getApplicationMenu()?.items ?? []),
      openMenu: openMenu && describeMenu(openMenu.items),
      dialogs: system.dialogs.pending(),
      errorBoxes: system.dialogs.errorBoxes(),
      notifications: [...system.notifications].map(([id, { title, body, actions }]) => ({ id, title, body, actions })),
      clipboard: { text: text || null, hasPicture },
      ...system.records,
    };
  };
}

function describeWindow(window: Electron.BrowserWindow) {
  // Views without living web contents are dropped, as they have no page to name.
  return {
    id: window.id,
    title: window.getTitle(),
    page: window.webContents.id,
    url: window.webContents.getURL(),
    bounds: window.getBounds(),
    visible: window.isVisible(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullScreen: window.isFullScreen(),
    /** From the bottom to the top. Their bounds are relative to the window. */
    views: (window.contentView.children as Electron.WebContentsView[])
      .filter((view) => view.webContents && !view.webContents.isDestroyed())
      .map((view) => ({
        page: view.webContents.id,
        url: view.webContents.getURL(),
        bounds: view.getBounds(),
        visible: view.getVisible(),
      })),
  };
}

function describePage(page: Electron.WebContents) {
  return { id: page.id, url: page.getURL(), loading: page.isLoadingMainFrame(), focused: page.isFocused() };
}

export interface MenuItemState {
  accelerator?: string | null;
  checked?: boolean;
  enabled: boolean;
  id?: string;
  label: string;
  role?: string;
  submenu?: MenuItemState[];
}

/**
 * Leaves out hidden items and separators, so places in this list can differ from those that
 * `findItem` counts: in Copy, separator, Paste, the last is at 1 here but at 2 there.
 */
function describeMenu(items: Electron.MenuItem[]): MenuItemState[] {
  return items
    .filter((item) => item.visible && item.type !== "separator")
    .map(({ accelerator, checked, enabled, id, label, role, submenu }) => ({
      ...{ accelerator, checked, enabled, id, label, role },
      ...(submenu && { submenu: describeMenu(submenu.items) }),
    }));
}
