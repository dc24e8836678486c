/*
 * Supplies the default label, accelerator and submenu for a menu item that names a role. The table
 * is plain data, and its Record type makes the compiler demand an entry for each role. Entries in
 * a submenu carry just a role or a separator type, so whoever builds the menu must look them up
 * here in turn; that is how the "copy" inside "editMenu" gets its label. Copy, cut, paste and
 * pasteAndMatchStyle set registerAccelerator to false: they still have a key, but it is marked as
 * not to be registered. Entries without that field leave the choice to the builder.
 */
import type { MenuItemTemplate, MenuRole } from "../../../../apps/desktop/src/platform/menus.ts";

type RoleDefaults = Pick<MenuItemTemplate, "accelerator" | "label" | "registerAccelerator" | "submenu">;

// Pages handle these keys themselves.
const registerAccelerator = false;

/** The labels and keys of menu items with a role, unless their template sets others. */
export const MENU_ROLES: Record<MenuRole, RoleDefaults> = {
  about: { label: "About" },
  close: { label: "Close Window", accelerator: "CommandOrControl+W" },
  copy: { label: "Copy", accelerator: "CommandOrControl+C", registerAccelerator },
  cut: { label: "Cut", accelerator: "CommandOrControl+X", registerAccelerator },
  delete: { label: "Delete" },
  editMenu: {
    label: "Edit",
    submenu: [
      { role: "undo" },
      { role: "redo" },
      { type: "separator" },
      { role: "cut" },
      { role: "copy" },
      { role: "paste" },
      { role: "delete" },
      { type: "separator" },
      { role: "selectAll" },
    ],
  },
  front: { label: "Bring All to Front" },
  help: { label: "Help" },
  hide: { label: "Hide" },
  hideOthers: { label: "Hide Others" },
  minimize: { label: "Minimize", accelerator: "CommandOrControl+M" },
  paste: { label: "Paste", accelerator: "CommandOrControl+V", registerAccelerator },
  pasteAndMatchStyle: {
    label: "Paste and Match Style",
    accelerator: "Shift+CommandOrControl+V",
    registerAccelerator,
  },
  quit: { label: "Quit", accelerator: "CommandOrControl+Q" },
  redo: { label: "Redo", accelerator: "Shift+CommandOrControl+Z" },
  reload: { label: "Reload", accelerator: "CommandOrControl+R" },
  resetZoom: { label: "Actual Size", accelerator: "CommandOrControl+0" },
  selectAll: { label: "Select All", accelerator: "CommandOrControl+A" },
  services: { label: "Services" },
  toggleDevTools: { label: "Toggle Developer Tools", accelerator: "Control+Shift+I" },
  togglefullscreen: { label: "Toggle Full Screen", accelerator: "F11" },
  undo: { label: "Undo", accelerator: "CommandOrControl+Z" },
  unhide: { label: "Show All" },
  window: { label: "Window" },
  windowMenu: { label: "Window", submenu: [{ role: "minimize" }, { role: "zoom" }, { role: "close" }] },
  zoom: { label: "Zoom" },
  zoomIn: { label: "Zoom In", accelerator: "CommandOrControl+Plus" },
  zoomOut: { label: "Zoom Out", accelerator: "CommandOrControl+-" },
};
