import type { BootPagePhase } from "../boot-window/boot-page.ts";
import { listenToEach } from "../platform/events.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformViewClass, PlatformWindow } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";

/** So that a page that can't live doesn't keep the computer busy. */
const REVIVAL_DELAY_MS = 1_000;

/** The page that covers the main window's content while a navigation is on its way. */
export interface NavigationOverlayView {
  getPhase(): BootPagePhase;
  isPage(contents: PlatformWebContents): boolean;
  showPhase(phase: BootPagePhase): void;
  setBackgroundColor(color: string): void;
  /** Answers whether the overlay came into sight by this call. */
  show(): boolean;
  /** Gives the keyboard to what the user sees: this page, or again the one that it covered. */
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
      // It loads anew with every change of the theme, while the user types in the page below.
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
  // Zoom belongs to a page's address, which it has only now.
  page.on("did-navigate", fit);
  mainWindow.on("focus", syncFocus);
  // Its button can be the only way on.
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
      // The page takes its theme from its address.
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
    // A page that takes the keyboard brings its window forward.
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
      // Replaced by a later phase, or closed with the window.
    });
  }
}
