/*
 * Types for Electron's menus, tray icons and notifications. A menu starts as a tree of plain
 * templates, which `buildFromTemplate` turns into a `PlatformMenu`; that one can then pop up,
 * become the application menu or be attached to a tray icon.
 */
import type { Listen } from "./events.ts";
import type { PlatformFrame } from "./frames.ts";
import type { PlatformImage } from "./images.ts";
import type { PlatformBaseWindow } from "./windows.ts";

export type MenuRole =
  | "about"
  | "close"
  | "copy"
  | "cut"
  | "delete"
  | "editMenu"
  | "front"
  | "help"
  | "hide"
  | "hideOthers"
  | "minimize"
  | "paste"
  | "pasteAndMatchStyle"
  | "quit"
  | "redo"
  | "reload"
  | "resetZoom"
  | "selectAll"
  | "services"
  | "toggleDevTools"
  | "togglefullscreen"
  | "undo"
  | "unhide"
  | "window"
  | "windowMenu"
  | "zoom"
  | "zoomIn"
  | "zoomOut";

export interface MenuItemTemplate {
  accelerator?: string;
  acceleratorWorksWhenHidden?: boolean;
  checked?: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: handlers name only the arguments that they read.
  click?: (item: any, window: any, event: any) => void;
  enabled?: boolean;
  id?: string;
  label?: string;
  /** False shows the accelerator without registering it. That is the default for copy, cut and paste. */
  registerAccelerator?: boolean;
  /**
   * Electron supplies the behaviour of a role, and ignores `click` on such an item.
   */
  role?: MenuRole;
  sublabel?: string;
  submenu?: MenuItemTemplate[];
  toolTip?: string;
  type?: "checkbox" | "normal" | "radio" | "separator" | "submenu";
  visible?: boolean;
}

export interface PlatformMenu {
  on: Listen<{ "menu-will-close": []; "menu-will-show": [] }>;
  /**
   * Without `x` and `y` the menu opens at the mouse pointer. `callback` runs when it closes,
   * whether or not an item was chosen.
   */
  popup(options?: {
    callback?: () => void;
    frame?: PlatformFrame;
    window?: PlatformBaseWindow;
    x?: number;
    y?: number;
    sourceType?: string;
  }): void;
}

export interface PlatformMenuClass {
  buildFromTemplate(template: MenuItemTemplate[]): PlatformMenu;
  /**
   * Null removes the menu bar on Windows and Linux.
   */
  setApplicationMenu(menu: PlatformMenu | null): void;
}

/**
 * Keep a reference for as long as the icon should stay, since it can vanish once the object is
 * garbage collected.
 */
export interface PlatformTray {
  destroy(): void;
  on: Listen<{ click: [] }>;
  popUpContextMenu(menu?: PlatformMenu): void;
  setContextMenu(menu: PlatformMenu | null): void;
  setImage(image: PlatformImage | string): void;
  setToolTip(text: string): void;
}

export interface PlatformTrayClass {
  // biome-ignore lint/suspicious/noExplicitAny: Electron wants its own image class; callers pass a PlatformImage.
  new (image: any): PlatformTray;
}

interface NotificationEvents {
  /**
   * The index is the position in the `actions` given to the constructor: 0 is the first button.
   */
  action: [event: unknown, index: number];
  click: [];
  close: [];
  show: [];
}

export interface PlatformNotification {
  close(): void;
  show(): void;
  on: Listen<NotificationEvents>;
  once: Listen<NotificationEvents>;
}

export interface PlatformNotificationClass {
  new (options?: {
    actions?: { type: "button"; text: string }[];
    body?: string;
    silent?: boolean;
    title?: string;
  }): PlatformNotification;
  /**
   * Static, so it can be asked before a notification is constructed.
   */
  isSupported(): boolean;
}
