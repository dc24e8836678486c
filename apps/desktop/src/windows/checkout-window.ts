import { randomBytes } from "node:crypto";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import { describeLoadFailure, isAbortedLoad } from "../foundation/describe-load-failure.ts";
import type { PlatformDialog } from "../platform/dialog.ts";
import type { CancellableNavigation } from "../platform/web-contents.ts";
import type { PlatformWindow, PlatformWindowClass, WindowOptions } from "../platform/windows.ts";
import { describeBlockedDesktopUrl, isAllowedExternalOpen } from "../security/desktop-security.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";
import { allowPreventUnload } from "./allow-prevent-unload.ts";
import {
  isAllowedDesktopBillingCheckoutWindowUrl,
  normalizeDesktopBillingCheckoutWindowRequest,
} from "./checkout-request.ts";
import { keepClosable } from "./keep-closable.ts";
import { LOG_TAG } from "./log-tag.ts";
import { getUsableMainWindow, type MainWindowState } from "./main-window-state.ts";
import { getWindowUrl, isWindowUsable } from "./window-queries.ts";

/** For a server that accepts the request but never answers. */
const LOAD_TIMEOUT_MS = 30_000;

/** Opens the web application's checkout over the main window. A new one takes the place of the last. */
export function createCheckoutWindow({
  BrowserWindow,
  dialog,
  openExternalUrl,
  resolveStartUrl,
  state,
}: {
  BrowserWindow: PlatformWindowClass;
  dialog: Pick<PlatformDialog, "showMessageBox">;
  openExternalUrl(url: string, source: string): void;
  resolveStartUrl(): string;
  state: MainWindowState;
}): { open(request: unknown): PlatformWindow } {
  let current: PlatformWindow | null = null;

  return {
    open(rawRequest) {
      const { title, url } = normalizeDesktopBillingCheckoutWindowRequest(rawRequest);
      if (!isCheckoutPage(url)) throw new Error("Invalid desktop billing checkout window origin.");
      if (isWindowUsable(current)) current.close();

      const window = new BrowserWindow(describeWindow(title));
      current = window;
      window.once("ready-to-show", () => {
        if (!window.isDestroyed()) window.show();
      });
      // Keeps the requested title: the page's own is the same for every purchase.
      window.on("page-title-updated", (event) => event.preventDefault());
      window.on("closed", () => {
        if (current === window) current = null;
      });
      const hasLeft = guard(window);
      keepClosable(window);
      // The page must not prevent closing: Electron doesn't ask the user, and an open checkout blocks the main window.
      allowPreventUnload(window, { source: "billing-checkout" });
      void load(window, url, hasLeft);
      return window;
    },
  };

  async function load(window: PlatformWindow, url: string, hasLeft: () => boolean): Promise<void> {
    try {
      const outcome = await within(window.loadURL(url), LOAD_TIMEOUT_MS);
      if (outcome === TIMED_OUT && isWindowUsable(window) && !window.isVisible()) throw new Error("request timed out");
    } catch (error) {
      console.warn(LOG_TAG, "billing checkout failed to load", { error: describeLoadFailure(error) });
      if (!isWindowUsable(window) || isAbortedLoad(error)) return;
      // Closes the window: without a page, it would block the main window. If it was never shown, the person can't
      // close it.
      window.destroy();
      if (!hasLeft() && !current) await tellUnreachable();
    }
  }

  async function tellUnreachable(): Promise<void> {
    const mainWindow = getUsableMainWindow(state);
    if (!mainWindow) return;
    const message = "Can’t reach the billing checkout";
    const detail = "Check your internet connection.";
    try {
      await dialog.showMessageBox(mainWindow, { type: "warning", message, detail, buttons: ["OK"] });
    } catch (error) {
      console.warn(LOG_TAG, "billing checkout notice failed", { error: errorMessage(error) });
    }
  }

  function describeWindow(title: string): WindowOptions {
    const parent = getUsableMainWindow(state);
    return {
      width: 920,
      height: 840,
      minWidth: 760,
      minHeight: 700,
      show: false,
      title,
      ...(parent && { parent, modal: true }),
      autoHideMenuBar: true,
      backgroundColor: "#ffffff",
      webPreferences: {
        ...SANDBOXED_PAGE,
        // Without "persist:" a session lives in memory: nothing of the checkout outlives its window.
        partition: `orvane-billing-checkout-${Date.now().toString(36)}-${randomBytes(8).toString("hex")}`,
      },
    };
  }

  /** Keeps the window on the checkout page. The returned function tells whether the browser has taken over. */
  function guard(window: PlatformWindow): () => boolean {
    const page = window.webContents;
    let hasLeft = false;
    const keepInside = (source: string) => (navigation: CancellableNavigation) => {
      if (!navigation.isMainFrame || isCheckoutPage(navigation.url)) return;
      navigation.preventDefault();
      hasLeft ||= isAllowedExternalOpen(navigation.url);
      sendOutside(window, navigation.url, source, "blocked billing checkout navigation");
    };
    page.on("will-navigate", keepInside("billing-checkout-will-navigate"));
    page.on("will-redirect", keepInside("billing-checkout-will-redirect"));
    page.setWindowOpenHandler(({ url }) => {
      sendOutside(window, url, "billing-checkout-window-open", "blocked billing checkout window open");
      return { action: "deny" };
    });
    return () => hasLeft;
  }

  function sendOutside(window: PlatformWindow, url: string, source: string, refusal: string): void {
    if (isAllowedExternalOpen(url)) {
      openExternalUrl(url, source);
      return;
    }
    const currentUrl = describeBlockedDesktopUrl(getWindowUrl(window));
    console.warn(LOG_TAG, refusal, { currentUrl, targetUrl: describeBlockedDesktopUrl(url) });
  }

  /** The checkout must have the origin that the main window shows or, if that shows no web page, the start URL's. */
  function isCheckoutPage(rawUrl: string): boolean {
    const shownUrl = getWindowUrl(state.window);
    const allowedOrigin = /^https?:/.test(shownUrl) ? shownUrl : resolveStartUrl();
    return isAllowedDesktopBillingCheckoutWindowUrl({ allowedOrigin, rawUrl });
  }
}
