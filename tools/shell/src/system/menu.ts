import type {
  MenuItemTemplate,
  MenuRole,
  PlatformMenu,
  PlatformMenuClass,
} from "../../../../apps/desktop/src/platform/menus.ts";
import type { PlatformWindow } from "../../../../apps/desktop/src/platform/windows.ts";
import { callClient } from "../call-client.ts";
import { sameKeys } from "./accelerator.ts";
import { MENU_ROLES } from "./menu-roles.ts";

type Filled = "enabled" | "label" | "registerAccelerator" | "type" | "visible";

export type MenuItem = Omit<MenuItemTemplate, Filled | "submenu"> &
  Required<Pick<MenuItemTemplate, Filled>> & { submenu?: MenuItem[] };

export interface MenusDeps {
  focusedWindow(): PlatformWindow | null;
  actAs(role: MenuRole, window: PlatformWindow | null): void;
  /** Tells the person at the terminal, who sees no menu. */
  tell(text: string): void;
}

export interface Menus {
  Menu: PlatformMenuClass;
  applicationMenu(): MenuItem[];
  /** The items of the menu that stands open, if any. */
  openMenu(): MenuItem[] | null;
  itemsOf(menu: PlatformMenu | null): MenuItem[];
  /** Each step names an item by its label or id. */
  choose(items: MenuItem[], path: string[]): void;
  chooseOpen(path: string[]): void;
  dismiss(): void;
  /** Runs the application menu's item with this accelerator; false when there is none. */
  pressKeys(keys: string): boolean;
}

type PopupOptions = NonNullable<Parameters<PlatformMenu["popup"]>[0]>;

/** Menus without a screen: templates are kept, items are chosen by name. */
export function createMenus({ focusedWindow, actAs, tell }: MenusDeps): Menus {
  let application: ShellMenu | null = null;
  let open: { menu: ShellMenu; options: PopupOptions } | null = null;

  class ShellMenu implements PlatformMenu {
    readonly items: MenuItem[];

    constructor(items: MenuItem[]) {
      this.items = items;
    }

    static buildFromTemplate(template: MenuItemTemplate[]): ShellMenu {
      return new ShellMenu(template.map(buildItem));
    }

    static setApplicationMenu(menu: PlatformMenu | null): void {
      application = menu as ShellMenu | null;
    }

    popup(options: PopupOptions = {}): void {
      dismiss();
      open = { menu: this, options };
      tell(`A menu is open: ${this.items.map(({ label }) => label).join(", ")}`);
    }
  }

  return {
    Menu: ShellMenu,
    applicationMenu: () => application?.items ?? [],
    openMenu: () => open?.menu.items ?? null,
    itemsOf: (menu) => (menu as ShellMenu | null)?.items ?? [],
    choose: (items, path) => activate(findItem(items, path), focusedWindow()),
    chooseOpen,
    dismiss,
    pressKeys,
  };

  function chooseOpen(path: string[]): void {
    if (!open) throw new Error("No menu is open.");
    const item = findItem(open.menu.items, path);
    const window = (open.options.window as PlatformWindow | undefined) ?? focusedWindow();
    activate(item, window);
    dismiss();
  }

  function dismiss(): void {
    const closed = open;
    open = null;
    callClient(() => closed?.options.callback?.());
  }

  function pressKeys(keys: string): boolean {
    const matches = ({ accelerator, enabled, registerAccelerator }: MenuItem) =>
      enabled && registerAccelerator && !!accelerator && sameKeys(accelerator, keys);
    const item = flatten(application?.items ?? []).find(matches);
    if (item) activate(item, focusedWindow());
    return !!item;
  }

  function activate(item: MenuItem, window: PlatformWindow | null): void {
    if (item.type === "checkbox") item.checked = !item.checked;
    if (item.type === "radio") item.checked = true;
    callClient(() => (item.role ? actAs(item.role, window) : item.click?.(item, window ?? undefined, {})));
  }
}

function buildItem(template: MenuItemTemplate): MenuItem {
  const role = template.role ? MENU_ROLES[template.role] : undefined;
  const { submenu = role?.submenu, accelerator = role?.accelerator, ...given } = template;
  return {
    ...given,
    label: template.label ?? role?.label ?? "",
    ...(accelerator && { accelerator }),
    enabled: template.enabled ?? true,
    registerAccelerator: template.registerAccelerator ?? role?.registerAccelerator ?? true,
    visible: template.visible ?? true,
    type: template.type ?? (submenu ? "submenu" : "normal"),
    ...(submenu && { submenu: submenu.map(buildItem) }),
  };
}

function findItem(items: MenuItem[], [step, ...rest]: string[]): MenuItem {
  const shown = items.filter((item) => item.visible && item.type !== "separator");
  const item = shown.find(({ id, label }) => step !== undefined && (label === step || id === step));
  if (!item) throw new Error(`No menu item "${step}" among: ${shown.map(({ label }) => `"${label}"`).join(", ")}.`);
  if (!item.enabled) throw new Error(`The menu item "${step}" is disabled.`);
  return rest.length ? findItem(item.submenu ?? [], rest) : item;
}

function flatten(items: MenuItem[]): MenuItem[] {
  return items.flatMap((item) => [item, ...flatten(item.submenu ?? [])]);
}
