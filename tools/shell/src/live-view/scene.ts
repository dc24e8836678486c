/*
 * Gathers the state of the client and its surroundings into one plain object, which the live page
 * draws from. `readScene` asks each part of the outside for its current state and reduces windows,
 * menus and trays to ids, texts, numbers and flags. Nothing is kept between calls except the
 * encoded tray icons. The pages' pictures don't pass through here; a window lists only the ids and
 * places of its pages.
 */
import type { Rectangle } from "../../../../apps/desktop/src/platform/events.ts";
import type { PlatformImage } from "../../../../apps/desktop/src/platform/images.ts";
import type { WebContents } from "../browser/contents/web-contents.ts";
import type { Window } from "../browser/window/window.ts";
import type { Outside } from "../electron.ts";
import type { DialogState } from "../system/dialogs.ts";
import type { MenuItem } from "../system/menu.ts";

/** Everything that a person sees, but for the pages' pictures. */
export interface Scene {
  name: string;
  dark: boolean;
  systemDark: boolean;
  asleep: boolean;
  locked: boolean;
  /** In stacking order: the topmost comes last. */
  windows: SceneWindow[];
  menu: SceneMenuItem[];
  /**
   * Null as a whole while no popup menu is open.
   */
  openMenu: { id: number; items: SceneMenuItem[]; place: { x: number; y: number } | null } | null;
  trays: { icon: string; toolTip: string }[];
  dialogs: DialogState[];
  errorBoxes: { title: string; content: string }[];
  notifications: { id: number; title?: string; body?: string; actions?: { text: string }[] }[];
}

export interface SceneWindow {
  id: number;
  title: string;
  color: string;
  bounds: Rectangle;
  focused: boolean;
  minimized: boolean;
  maximized: boolean;
  fullScreen: boolean;
  flashing: boolean;
  /** Whether the window has a title bar, by which a person can move it. */
  frame: boolean;
  floating: boolean;
  resizable: boolean;
  minimizable: boolean;
  maximizable: boolean;
  parent?: number;
  /** Whether the parent window takes no input while this window is open. */
  modal?: boolean;
  /** In stacking order: the topmost comes last. Positions are relative to the window. */
  pages: ({ id: number } & Rectangle)[];
  /** The page's address, which only windows of the person's own browser show. */
  address?: string;
  loading: boolean;
}

/**
 * Like a menu item, but with its submenu as a plain list instead of a menu object.
 */
export interface SceneMenuItem extends Pick<MenuItem, "accelerator" | "checked" | "enabled" | "label" | "role"> {
  type: MenuItem["type"];
  visible: boolean;
  submenu?: SceneMenuItem[];
}

/**
 * Keeps the order of `windows`, so the caller must pass them already stacked from the bottom to
 * the top.
 */
export function readScene(outside: Outside, windows: Window[]): Scene {
  const { app, browser, dialogs, menus, notifications, power, theme, trays } = outside;
  const popup = menus.popup();
  // Windows are matched by identity, so `windows` must hold the very objects that the personal
  // browser returns.
  const foreign = new Set(browser.personal.windows());
  return {
    name: app.state().name,
    dark: theme.nativeTheme.shouldUseDarkColors,
    systemDark: theme.isSystemDark(),
    asleep: power.isAsleep(),
    locked: power.isLocked(),
    windows: windows.map((window) => describeWindow(window, foreign.has(window))),
    menu: menus.applicationMenu().map(describeItem),
    openMenu: popup && { ...popup, items: popup.items.map(describeItem) },
    trays: trays.all().map(({ image, toolTip }) => ({
      icon: typeof image === "string" ? "" : drawIcon(image),
      toolTip,
    })),
    dialogs: dialogs.pending(),
    errorBoxes: dialogs.errorBoxes(),
    notifications: notifications.shown().map(({ id, title, body, actions }) => ({ id, title, body, actions })),
  };
}

/**
 * Lists the window's own page and then its views, from the bottom to the top.
 */
export function pagesOf(window: Window): ({ page: WebContents } & Rectangle)[] {
  const { width, height } = window.getBounds();
  // The product of width and height is 0 as soon as one of them is, so a view of 300 by 0 is left
  // out. So are hidden views and those whose page is gone.
  const views = window.contentView.children.filter(
    (view) => view.getVisible() && !view.webContents.isDestroyed() && view.getBounds().width * view.getBounds().height,
  );
  // The window's own page comes first, and so lies beneath the views. It fills the window from 0,
  // 0, whatever the window's position on the screen.
  return [
    { page: window.webContents, x: 0, y: 0, width, height },
    ...views.map((view) => ({ page: view.webContents, ...view.getBounds() })),
  ];
}

/**
 * Encoding a PNG for every scene would be wasteful, so each image object is encoded once. The weak
 * keys let an entry go together with its image. A new picture has to come as a new object to be
 * noticed.
 */
const icons = new WeakMap<PlatformImage, string>();

function drawIcon(image: PlatformImage): string {
  const icon = icons.get(image) ?? `data:image/png;base64,${image.toPNG().toString("base64")}`;
  icons.set(image, icon);
  return icon;
}

/**
 * The address is left out entirely for the client's own windows, since the live page tells the two
 * kinds apart by whether it's undefined. Those windows also never count as loading, even while
 * their page loads.
 */
function describeWindow(window: Window, isForeign: boolean): SceneWindow {
  const { title, backgroundColor, flashing } = window.describe();
  return {
    id: window.id,
    title,
    color: backgroundColor,
    flashing,
    ...window.abilities(),
    bounds: window.getBounds(),
    focused: window.isFocused(),
    minimized: window.isMinimized(),
    maximized: window.isMaximized(),
    fullScreen: window.isFullScreen(),
    pages: pagesOf(window).map(({ page, ...place }) => ({ id: page.id, ...place })),
    loading: isForeign && window.webContents.isLoadingMainFrame(),
    ...(isForeign && { address: window.webContents.getURL() }),
  };
}

/**
 * Copies named fields only, so whatever else an item holds stays out of the scene. Submenus are
 * described in the same way, to any depth, and an item without one gets no `submenu` property.
 */
function describeItem({ accelerator, checked, enabled, label, role, submenu, type, visible }: MenuItem): SceneMenuItem {
  return {
    ...{ accelerator, checked, enabled, label, role, type, visible },
    ...(submenu && { submenu: submenu.items.map(describeItem) }),
  };
}
