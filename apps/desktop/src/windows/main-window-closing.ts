import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { hideWindow } from "./hide-window.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getWindowUrl } from "./window-queries.ts";
import { shouldHideMainWindowOnClose } from "./window-reveal.ts";

/** Handles every close request of the main window: hides the window, or lets its page save and then destroys it. */
export function guardMainWindowClosing(
  window: PlatformWindow,
  {
    destroyAfterFlush,
    isQuitting,
    onClosed,
    onDestroyedWhileQuitting,
    platform,
  }: {
    destroyAfterFlush(window: PlatformWindow): Promise<void>;
    isQuitting(): boolean;
    onClosed(): void;
    onDestroyedWhileQuitting(): void;
    platform: NodeJS.Platform;
  },
): void {
  let isFlushing = false;

  window.on("close", (event) => {
    const shouldHide = shouldHideMainWindowOnClose({ platform, isQuitting: isQuitting() });
    const url = describeBlockedDesktopUrl(getWindowUrl(window));
    console.info(LOG_TAG, "main window close requested", { isQuitting: isQuitting(), shouldHide, url });
    event.preventDefault();
    if (shouldHide) {
      console.info(LOG_TAG, "main window close redirected to hide", { url });
      hideWindow(window, platform);
    } else if (!isFlushing) {
      void destroy();
    }
  });

  window.on("closed", () => {
    console.info(LOG_TAG, "main window closed");
    onClosed();
  });

  async function destroy(): Promise<void> {
    isFlushing = true;
    try {
      await destroyAfterFlush(window);
    } catch (error) {
      console.error(LOG_TAG, "main window could not be closed", { error: errorMessage(error) });
    } finally {
      isFlushing = false;
      // Refusing the close request has canceled the quit, so the client has to quit again.
      if (isQuitting()) onDestroyedWhileQuitting();
    }
  }
}
