import type { MenuItemTemplate } from "../platform/menus.ts";
import { SEPARATOR } from "./menu-items.ts";

/** The platform's own edit items, which act on the focused page. */
export function buildEditMenuTemplate(platform: NodeJS.Platform): MenuItemTemplate[] {
  return platform === "darwin"
    ? [
        { role: "undo", label: "Undo", accelerator: "Command+Z" },
        { role: "redo", label: "Redo", accelerator: "Shift+Command+Z" },
        SEPARATOR,
        { role: "cut", label: "Cut", accelerator: "Command+X" },
        { role: "copy", label: "Copy", accelerator: "Command+C" },
        { role: "paste", label: "Paste", accelerator: "Command+V" },
        { role: "selectAll", label: "Select All", accelerator: "Command+A" },
      ]
    : [
        { role: "undo", label: "Undo" },
        { role: "redo", label: "Redo" },
        SEPARATOR,
        { role: "cut", label: "Cut" },
        // With Shift, since a terminal needs Control+C and the like for itself.
        { role: "copy", label: "Copy", accelerator: "Ctrl+Shift+C", registerAccelerator: true },
        { role: "paste", label: "Paste", accelerator: "Ctrl+Shift+V", registerAccelerator: true },
        { role: "selectAll", label: "Select All", accelerator: "Ctrl+Shift+A" },
      ];
}
