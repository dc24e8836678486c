import type { BootPagePhase } from "../boot-window/boot-page.ts";
import { listenToEach } from "../platform/events.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformViewClass, PlatformWindow } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";

/** The pause before a crashed overlay page loads again: it may crash every time, and keep the computer busy. */
const REVIVAL_DELAY_MS = 1_000;

/** The page that covers the main window's content while a navigation is on its way. */
export interface NavigationOverlayView {
  getPhase(): BootPagePhase;
  isPage(contents: PlatformWebContents): boolean;
  showPhase(phase: BootPagePhase): void;
  setBackgroundColor(color: string): void;
  /** True if this call made the overlay visible. */
  show(): boolean;
  /** Gives the keyboard focus to what the user sees: the overlay, or the page below once the overlay is hidden. */
  syncFocus(): void;
  /** Takes over the size and the zoom of what it covers. */
  fit(): void;
  hide(): void;
}

export function createNavigationOverlayView({
  backgroundColor,
  bridgeScriptPath,
  buildStatusUrl,
  mainWindow,
  WebContentsView,
}: {
  backgroundColor: string;
  bridgeScriptPath: string;
  buildStatusUrl(phase: BootPagePhase): string;
  mainWindow: PlatformWindow;
  WebContentsView: PlatformViewClass;
}): NavigationOverlayView {
  const view = new WebContentsView({
    webPreferences: {
      ...SANDBOXED_PAGE,
      // A reload must not take the focus: a change of the theme reloads the overlay while the user types below it.
      focusOnNavigation: false,
      preload: bridgeScriptPath,
    },
  });
  const page = view.webContents;
  let phase: BootPagePhase = "reloading";
  let hasKeyboard = false;

  guardLocalPage(page);
  view.setBackgroundColor(backgroundColor);
  view.setVisible(false);
  mainWindow.contentView.addChildView(view);
  listenToEach(
    mainWindow,
    ["move", "resize", "restore", "maximize", "unmaximize", "enter-full-screen", "leave-full-screen"],
    fit,
  );
  // Sets the zoom again: Chromium stores it for each address, and the page has its address only now.
  page.on("did-navigate", fit);
  mainWindow.on("focus", syncFocus);
  // Loads the overlay's page again after a crash: its button can be the only way to continue.
  page.on("render-process-gone", () => setTimeout(loadStatusPage, REVIVAL_DELAY_MS).unref());
  mainWindow.on("closed", () => {
    if (!page.isDestroyed()) page.close();
  });
  fit();
  loadStatusPage();

  return {
    fit,
    getPhase: () => phase,
    isPage: (contents) => contents === page,
    showPhase(nextPhase) {
      if (nextPhase === phase) return;
      phase = nextPhase;
      loadStatusPage();
    },
    setBackgroundColor(color) {
      view.setBackgroundColor(color);
      // Loads the page again, since it takes its theme from its address.
      loadStatusPage();
    },
    show() {
      if (mainWindow.isDestroyed() || !mainWindow.isVisible() || page.isDestroyed()) return false;
      fit();
      if (view.getVisible()) return false;
      view.setVisible(true);
      return true;
    },
    syncFocus,
    hide() {
      if (page.isDestroyed() || !view.getVisible()) return;
      view.setVisible(false);
      syncFocus();
    },
  };

  function syncFocus(): void {
    // Leaves a window in the background alone: focusing its page would bring it to the front.
    if (mainWindow.isDestroyed() || page.isDestroyed() || !mainWindow.isFocused()) return;
    if (view.getVisible()) page.focus();
    else if (hasKeyboard) mainWindow.webContents.focus();
    hasKeyboard = view.getVisible();
  }

  function fit(): void {
    if (mainWindow.isDestroyed() || page.isDestroyed()) return;
    const { width, height } = mainWindow.getContentBounds();
    view.setBounds({ x: 0, y: 0, width, height });
    page.zoomFactor = mainWindow.webContents.zoomFactor;
  }

  function loadStatusPage(): void {
    if (page.isDestroyed()) return;
    page.loadURL(buildStatusUrl(phase)).catch(() => {
      // Ignores failures: a later phase replaced the page, or the window closed.
    });
  }
}
