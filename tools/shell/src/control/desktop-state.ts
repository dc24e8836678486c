/*
 * Reads the parts of `Outside` and gathers windows, pages, menus, dialogs and the rest into one
 * object. The helpers take chosen values out of live windows, pages and menu items, so that
 * callers don't get those objects themselves. Windows and views name their pages by the same ids
 * that `pages` uses.
 */
import type { PlatformWebContents } from "../../../../apps/desktop/src/platform/web-contents.ts";
import type { Window } from "../browser/window/window.ts";
import type { Outside } from "../electron.ts";
import type { MenuItem } from "../system/menu.ts";

export type DesktopState = ReturnType<typeof readDesktopState>;

/** Everything that a person could see, as plain data. */
export function readDesktopState(outside: Outside) {
  const { app, browser, clipboard, dialogs, menus, notifications, power, systemShell, trays } = outside;
  const { text, png } = clipboard.read();
  const openMenu = menus.openMenu();
  // `systemShell.records` is spread last, so a key in it that matches one above would replace
  // that.
  return {
    app: app.state(),
    windows: (browser.BrowserWindow.getAllWindows() as Window[]).map(describeWindow),
    pages: browser.webContents.getAllWebContents().map(describePage),
    menu: describeMenu(menus.applicationMenu()),
    openMenu: openMenu && describeMenu(openMenu),
    trays: trays.all().map(({ toolTip, menu }) => ({ toolTip, menu: describeMenu(menus.itemsOf(menu)) })),
    dialogs: dialogs.pending(),
    errorBoxes: dialogs.errorBoxes(),
    notifications: notifications.shown().map(({ id, options }) => ({ id, ...options })),
    clipboard: { text: text ?? null, hasPicture: !!png },
    powerSaveBlockers: power.blockers(),
    ...systemShell.records,
  };
}

/**
 * Views whose page is destroyed are left out before their URL is read. The outer `page` is the id
 * of the window's own contents, apart from those of its views.
 */
function describeWindow(window: Window) {
  return {
    id: window.id,
    ...window.describe(),
    page: window.webContents.id,
    url: window.webContents.getURL(),
    bounds: window.getBounds(),
    visible: window.isVisible(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullScreen: window.isFullScreen(),
    /** From the bottom to the top, placed within the window. */
    views: window.contentView.children
      .filter(({ webContents }) => !webContents.isDestroyed())
      .map((view) => ({
        page: view.webContents.id,
        url: view.webContents.getURL(),
        bounds: view.getBounds(),
        visible: view.getVisible(),
      })),
  };
}

function describePage(page: PlatformWebContents) {
  return { id: page.id, url: page.getURL(), loading: page.isLoadingMainFrame(), focused: page.isFocused() };
}

export interface MenuItemState extends Pick<MenuItem, "accelerator" | "checked" | "enabled" | "id" | "label" | "role"> {
  submenu?: MenuItemState[];
}

/**
 * Works down through submenus. A hidden item takes its whole submenu with it, and separators go
 * too: a menu of Open, a separator and a hidden Debug is left with Open alone. An item without a
 * submenu gets no `submenu` key, since spreading undefined adds nothing.
 */
function describeMenu(items: MenuItem[]): MenuItemState[] {
  return items
    .filter((item) => item.visible && item.type !== "separator")
    .map(({ accelerator, checked, enabled, id, label, role, submenu }) => ({
      accelerator,
      checked,
      enabled,
      id,
      label,
      role,
      ...(submenu && { submenu: describeMenu(submenu) }),
    }));
}
