import type { PlatformWindow } from "../platform/windows.ts";

/**
 * For a window beside the main one. It goes with its page: an empty one would only be in the way. And it closes by Command+W,
 * which the menu leaves to the main window's page: on macOS, a sheet has no buttons of its own.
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
