import { EventEmitter } from "node:events";
import type { PlatformImage } from "../../../../apps/desktop/src/platform/images.ts";
import type { PlatformMenu, PlatformTray, PlatformTrayClass } from "../../../../apps/desktop/src/platform/menus.ts";

export interface TrayRecord {
  image: PlatformImage | string;
  toolTip: string;
  menu: PlatformMenu | null;
  click(): void;
}

type ClosableMenu = PlatformMenu & { closePopup(): void };

/** Stands in for the system's tray: keeps the client's icons as records, which the live page shows. */
export function createTrays(): { Tray: PlatformTrayClass; all(): TrayRecord[] } {
  const trays = new Set<ShellTray>();

  class ShellTray extends EventEmitter implements PlatformTray {
    toolTip = "";
    menu: PlatformMenu | null = null;
    image: PlatformImage | string;

    constructor(image: PlatformImage | string) {
      super();
      this.image = image;
      trays.add(this);
    }

    /** Opens the icon's menu if it has one, as on macOS. */
    click = () => {
      if (this.menu) this.popUpContextMenu();
      else this.emit("click");
    };

    destroy(): void {
      trays.delete(this);
    }

    popUpContextMenu(menu = this.menu): void {
      menu?.popup();
    }

    setContextMenu(menu: PlatformMenu | null): void {
      // As on macOS, a new menu closes the old one, even while somebody reads it.
      (this.menu as ClosableMenu | null)?.closePopup();
      this.menu = menu;
    }

    setImage(image: PlatformImage | string): void {
      this.image = image;
    }

    setToolTip(text: string): void {
      this.toolTip = text;
    }
  }

  return { Tray: ShellTray, all: () => [...trays] };
}
