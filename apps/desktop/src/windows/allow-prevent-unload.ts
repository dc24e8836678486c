import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getWindowUrl } from "./window-queries.ts";

/** Ignores a page that objects to being unloaded, so that no page can keep its window open. */
export function allowPreventUnload(window: PlatformWindow, { source }: { source: string }): void {
  window.webContents.on("will-prevent-unload", (event) => {
    console.warn(LOG_TAG, "allowing prevented unload", {
      source,
      url: describeBlockedDesktopUrl(getWindowUrl(window)),
    });
    event.preventDefault();
  });
}
