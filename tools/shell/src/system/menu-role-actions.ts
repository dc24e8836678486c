/*
 * Maps a menu role to its effect by trying it against a table of window actions, a table of page
 * actions and a list of edit commands. The returned function keeps no state: quitting, the focused
 * page and editing come in as dependencies. A role found in none of these places does nothing
 * here.
 */
import type { MenuRole } from "../../../../apps/desktop/src/platform/menus.ts";
import type { PlatformWebContents } from "../../../../apps/desktop/src/platform/web-contents.ts";
import type { PlatformWindow } from "../../../../apps/desktop/src/platform/windows.ts";
import type { EditCommand } from "../browser/browser-host.ts";

export interface MenuRoleDeps {
  quit(): void;
  focusedPage(): PlatformWebContents | null;
  edit(pageId: number, command: EditCommand): unknown;
}

const WINDOW_ACTIONS: Partial<Record<MenuRole, (window: PlatformWindow) => void>> = {
  close: (window) => window.close(),
  minimize: (window) => window.minimize(),
  togglefullscreen: (window) => window.setFullScreen(!window.isFullScreen()),
  // The role "zoom" maximizes or restores the window; the size of the page's content belongs to
  // "zoomIn", "zoomOut" and "resetZoom".
  zoom: (window) => (window.isMaximized() ? window.restore() : window.maximize()),
};

const PAGE_ACTIONS: Partial<Record<MenuRole, (page: PlatformWebContents) => void>> = {
  reload: (page) => page.reload(),
  resetZoom: (page) => zoom(page, 1),
  toggleDevTools: (page) => page.openDevTools(),
  // Steps multiply, so 1 becomes 1.2 and then 1.44, and "zoomOut" divides by the same number to
  // come back.
  zoomIn: (page) => zoom(page, page.zoomFactor * 1.2),
  zoomOut: (page) => zoom(page, page.zoomFactor / 1.2),
};

const EDIT_COMMANDS: readonly string[] = [
  "copy",
  "cut",
  "delete",
  "paste",
  "pasteAndMatchStyle",
  "redo",
  "selectAll",
  "undo",
] satisfies EditCommand[];

/** Does what the system does for a menu item with a role. Uses the focused page or, without one, the window's own. */
export function createMenuRoleActions({ quit, focusedPage, edit }: MenuRoleDeps) {
  return (role: MenuRole, window: PlatformWindow | null): void => {
    const page = focusedPage() ?? window?.webContents;
    if (role === "quit") quit();
    if (window) WINDOW_ACTIONS[role]?.(window);
    if (page) PAGE_ACTIONS[role]?.(page);
    // Typed as plain strings, the list accepts any role in the lookup, and the lookup is what
    // justifies the cast.
    if (page && EDIT_COMMANDS.includes(role)) edit(page.id, role as EditCommand);
  };
}

function zoom(page: PlatformWebContents, factor: number): void {
  page.zoomFactor = factor;
}
