import type { ComputerAccessMenu } from "../computer-access/runtime/build-computer-access-menu.ts";
import type { PlatformTray } from "../platform/menus.ts";
import type { Platform } from "../platform/platform.ts";
import { buildTrayMenuTemplate, type TrayMenuOptions } from "./tray-menu.ts";

export interface TrayDeps extends Omit<TrayMenuOptions, "getComputerAccessMenu" | "ports" | "selectedAlias"> {
  appName: string;
  getPorts(): TrayMenuOptions["ports"];
  getSelectedAlias(): string | null;
  iconPath: string;
  native: Pick<Platform, "Menu" | "nativeImage" | "Tray">;
  platform?: NodeJS.Platform;
}

export type DesktopTray = ReturnType<typeof createDesktopTray>;

/** The icon in macOS's menu bar. Other systems have none, and calls have no effect there. */
export function createDesktopTray(deps: TrayDeps) {
  const { appName, getPorts, getSelectedAlias, iconPath, native, platform = process.platform, ...actions } = deps;
  let tray: PlatformTray | null = null;
  let attentionCount = 0;
  let computerAccess: ComputerAccessMenu | null = null;
  let isMenuOpen = false;

  return {
    /** Call it once the platform is ready. */
    create(): void {
      if (platform !== "darwin" || tray) return;
      tray = new native.Tray(native.nativeImage.createFromPath(iconPath));
      refresh();
    },
    /** Call it whenever the ports or the selected machine may have changed. */
    refresh,
    /** How many things wait for the person in the page. */
    setAttentionCount(count: number): void {
      if (count === attentionCount) return;
      attentionCount = count;
      refreshToolTip();
    },
    setComputerAccessMenu(menu: ComputerAccessMenu | null): void {
      computerAccess = menu;
      refresh();
    },
  };

  function refresh(): void {
    refreshToolTip();
    // Leaves an open menu alone: macOS would close it as soon as another menu takes its place.
    if (!tray || isMenuOpen) return;
    const menu = native.Menu.buildFromTemplate(
      buildTrayMenuTemplate({
        ...actions,
        getComputerAccessMenu: () => computerAccess,
        ports: getPorts(),
        selectedAlias: getSelectedAlias(),
      }),
    );
    menu.on("menu-will-show", () => {
      isMenuOpen = true;
    });
    // Waits before it replaces the menu: the chosen item's action runs only after this event.
    menu.on("menu-will-close", () => setImmediate(endMenu));
    tray.setContextMenu(menu);
  }

  function endMenu(): void {
    isMenuOpen = false;
    refresh();
  }

  function refreshToolTip(): void {
    const count = attentionCount + (computerAccess?.pendingCount ?? 0);
    const items = count === 1 ? "1 item" : `${count} items`;
    tray?.setToolTip(count > 0 ? `${appName} (${items} awaiting input)` : appName);
  }
}
