/*
 * Keeps an application menu and at most one open popup in memory, and lets a caller choose items
 * by path or by keys. Templates become items once, when a menu is built, with defaults from the
 * role table filled in. Choosing from a list, choosing from the open popup and pressing keys all
 * end in `activate`, which calls the item's click; that goes to `actAs` for items with a role and
 * to the template's handler for others. Handlers and events of the client are run through
 * `callClient`.
 */
import { EventEmitter } from "node:events";
import type {
  MenuItemTemplate,
  MenuRole,
  PlatformMenu,
  PlatformMenuClass,
} from "../../../../apps/desktop/src/platform/menus.ts";
import type { PlatformWindow } from "../../../../apps/desktop/src/platform/windows.ts";
import { callClient } from "../call-client.ts";
import { sameKeys } from "./accelerator.ts";
import { findItem, type MenuPath } from "./menu-items.ts";
import { MENU_ROLES } from "./menu-roles.ts";

/**
 * Fields that a template may leave out but a built item must have; `buildItem` gives each a
 * default.
 */
type Filled = "enabled" | "label" | "registerAccelerator" | "type" | "visible";

export interface MenuItem
  extends Omit<MenuItemTemplate, Filled | "click" | "submenu">,
    Required<Pick<MenuItemTemplate, Filled>> {
  submenu?: { items: MenuItem[] };
  /** Runs the item's action for the window in which the item was chosen. */
  click(event: object, window?: PlatformWindow | null): void;
}

export interface MenusDeps {
  focusedWindow(): PlatformWindow | null;
  actAs(role: MenuRole, window: PlatformWindow | null): void;
}

export interface Menus {
  Menu: PlatformMenuClass;
  applicationMenu(): MenuItem[];
  /** The items of the menu that stands open, if any. */
  openMenu(): MenuItem[] | null;
  /** The open menu, if any. Each opening has its own id; `place` is null unless the client gave a position. */
  popup(): { id: number; items: MenuItem[]; place: { x: number; y: number } | null } | null;
  itemsOf(menu: PlatformMenu | null): MenuItem[];
  /** Each step names an item by its label or id, or by its place among all items. */
  choose(items: MenuItem[], path: MenuPath): void;
  chooseOpen(path: MenuPath): void;
  dismiss(): void;
  /** Runs the application menu's item with this accelerator; false when there is none. */
  pressKeys(keys: string): boolean;
}

type PopupOptions = NonNullable<Parameters<PlatformMenu["popup"]>[0]>;

/** Menus without a screen: templates are kept, items are chosen by name. */
export function createMenus({ focusedWindow, actAs }: MenusDeps): Menus {
  let application: ShellMenu | null = null;
  let open: { id: number; menu: ShellMenu; options: PopupOptions } | null = null;
  let lastPopup = 0;

  // Declared inside the factory so that its static methods reach this call's `application` and
  // `open`. Two calls of `createMenus` therefore share no menus.
  class ShellMenu extends EventEmitter implements PlatformMenu {
    readonly items: MenuItem[];

    constructor(items: MenuItem[]) {
      super();
      this.items = items;
    }

    static buildFromTemplate(template: MenuItemTemplate[]): ShellMenu {
      return new ShellMenu(template.map(buildItem));
    }

    static getApplicationMenu(): ShellMenu | null {
      return application;
    }

    static setApplicationMenu(menu: PlatformMenu | null): void {
      application = menu as ShellMenu | null;
    }

    popup(options: PopupOptions = {}): void {
      // Ends the previous popup first, so its closing event and callback are issued before the new
      // menu announces itself.
      dismiss();
      // Set before "menu-will-show" is emitted, so a listener already finds this menu open. Ids
      // start at 1 and aren't reused.
      open = { id: ++lastPopup, menu: this, options };
      callClient(() => this.emit("menu-will-show"));
    }

    closePopup(): void {
      // A menu that isn't the open one must not close another menu's popup.
      if (open?.menu === this) dismiss();
    }
  }

  return {
    Menu: ShellMenu,
    applicationMenu: () => application?.items ?? [],
    openMenu: () => open?.menu.items ?? null,
    popup() {
      if (!open) return null;
      const { x, y } = open.options;
      // Both coordinates are needed, and the test is against undefined because 0 is a valid
      // position.
      return { id: open.id, items: open.menu.items, place: x === undefined || y === undefined ? null : { x, y } };
    },
    itemsOf: (menu) => (menu as ShellMenu | null)?.items ?? [],
    choose: (items, path) => activate(findItem(items, path), focusedWindow()),
    chooseOpen,
    dismiss,
    pressKeys,
  };

  function chooseOpen(path: MenuPath): void {
    if (!open) throw new Error("No menu is open.");
    // Found before anything closes: a path that fails throws here and leaves the menu open.
    const item = findItem(open.menu.items, path);
    // The window named when the popup was opened takes precedence over the focused one.
    const window = (open.options.window as PlatformWindow | undefined) ?? focusedWindow();
    close(() => activate(item, window));
  }

  function dismiss(): void {
    close(() => {});
  }

  /** As on macOS, "menu-will-close" comes before the chosen item runs. */
  function close(act: () => void): void {
    if (!open) return;
    const { menu, options } = open;
    // Cleared before any client code is called, so a handler that dismisses the menu finds nothing
    // open and the closing isn't reported twice.
    open = null;
    callClient(() => menu.emit("menu-will-close"));
    act();
    callClient(() => options.callback?.());
  }

  function pressKeys(keys: string): boolean {
    const matches = ({ accelerator, enabled, registerAccelerator }: MenuItem) =>
      enabled && registerAccelerator && !!accelerator && sameKeys(accelerator, keys);
    // When several items match, the first in menu order wins, with a submenu's items directly
    // after their parent.
    const item = flatten(application?.items ?? []).find(matches);
    if (item) activate(item, focusedWindow());
    return !!item;
  }

  function activate(item: MenuItem, window: PlatformWindow | null): void {
    callClient(() => item.click({}, window));
  }

  function buildItem(template: MenuItemTemplate): MenuItem {
    const role = template.role ? MENU_ROLES[template.role] : undefined;
    // The template's own submenu and accelerator win over the role's. `click` is taken out so that
    // `given` can't replace the item's own click below.
    const { click, submenu = role?.submenu, accelerator = role?.accelerator, ...given } = template;
    const item: MenuItem = {
      ...given,
      label: template.label ?? role?.label ?? "",
      ...(accelerator && { accelerator }),
      enabled: template.enabled ?? true,
      registerAccelerator: template.registerAccelerator ?? role?.registerAccelerator ?? true,
      visible: template.visible ?? true,
      type: template.type ?? (submenu ? "submenu" : "normal"),
      ...(submenu && { submenu: ShellMenu.buildFromTemplate(submenu) }),
      click(event, window) {
        // Flipped before the handler is called, so the handler sees the new state.
        if (item.type === "checkbox") item.checked = !item.checked;
        if (item.type === "radio") item.checked = true;
        // A role takes precedence: a click handler in the same template isn't called.
        if (item.role) actAs(item.role, window ?? null);
        else click?.(item, window ?? undefined, event);
      },
    };
    return item;
  }
}

function flatten(items: MenuItem[]): MenuItem[] {
  return items.flatMap((item) => [item, ...flatten(item.submenu?.items ?? [])]);
}
