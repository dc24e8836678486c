import type { PlatformWindow } from "../platform/windows.ts";

/**
 * For windows other than the main one. Closes the window when its page crashes, and on Command+W: on macOS a sheet has
 * no close button, and the menu leaves that shortcut to the main window's page.
 */
export function keepClosable(window: PlatformWindow): void {
  window.webContents.on("render-process-gone", () => {
    if (!window.isDestroyed()) window.destroy();
  });
  window.webContents.on("before-input-event", (event, { key, meta, type }) => {
    if (type !== "keyDown" || !meta || key.toLowerCase() !== "w") return;
    event.preventDefault();
    window.close();
  });
}
