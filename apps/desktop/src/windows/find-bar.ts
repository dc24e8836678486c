import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformView, PlatformViewClass, PlatformWindow } from "../platform/windows.ts";
import { guardLocalPage } from "../security/guard-local-page.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";
import { LOG_TAG } from "./log-tag.ts";

// In CSS pixels. The view is larger than the bar that it shows: its transparent margin holds the bar's shadow.
const VIEW_WIDTH = 400;
const VIEW_HEIGHT = 56;
const VIEW_RIGHT = 2;
const VIEW_TOP = 48;

/**
 * Find-in-page for the main window. The input has a page of its own, so that a search neither finds it nor takes its
 * focus.
 */
export interface FindBar {
  open(): void;
  close(): void;
  isPage(contents: PlatformWebContents): boolean;
  syncBounds(): void;
}

export function createFindBar({
  bridgeScriptPath,
  mainWindow,
  pagePath,
  WebContentsView,
}: {
  bridgeScriptPath: string;
  mainWindow: PlatformWindow;
  pagePath: string;
  WebContentsView: PlatformViewClass;
}): FindBar {
  const host = mainWindow.webContents;
  let view: PlatformView | null = null;
  let isPageLoaded = false;
  let isOpen = false;
  /** The request whose results the bar shows. */
  let latest: { query: string; requestId: number } | null = null;

  // Navigations within the document close the bar, too: they can replace the content that was searched.
  host.on("did-start-navigation", ({ isMainFrame }) => {
    if (isMainFrame) close();
  });
  host.on("found-in-page", (_event, { requestId, matches, activeMatchOrdinal, finalUpdate }) => {
    if (!latest || requestId !== latest.requestId) return;
    const { query } = latest;
    view?.webContents.send("find-bar:result", { query, matches, activeMatchOrdinal, finalUpdate });
  });
  mainWindow.on("resize", syncBounds);
  mainWindow.on("closed", () => {
    isOpen = false;
  });

  return { open, close, isPage: (contents) => contents === view?.webContents, syncBounds };

  function open(): void {
    if (mainWindow.isDestroyed()) return;
    view ??= createView();
    isOpen = true;
    // Adding the view again lifts it above every view that was added since.
    mainWindow.contentView.addChildView(view);
    syncBounds();
    view.setVisible(true);
    view.webContents.focus();
    if (isPageLoaded) view.webContents.send("find-bar:opened");
  }

  function close(): void {
    if (!isOpen || !view) return;
    isOpen = false;
    latest = null;
    const hadFocus = view.webContents.isFocused();
    view.setVisible(false);
    if (host.isDestroyed()) return;
    // If the bar had the focus, the match stays selected, so that Tab continues from there.
    host.stopFindInPage(hadFocus ? "keepSelection" : "clearSelection");
    if (hadFocus) host.focus();
  }

  function syncBounds(): void {
    if (!isOpen || !view || mainWindow.isDestroyed()) return;
    const zoom = host.zoomFactor;
    view.webContents.zoomFactor = zoom;
    const contentWidth = mainWindow.getContentBounds().width;
    const width = Math.min(contentWidth, Math.round(VIEW_WIDTH * zoom));
    view.setBounds({
      x: Math.max(0, contentWidth - width - Math.round(VIEW_RIGHT * zoom)),
      y: Math.round(VIEW_TOP * zoom),
      width,
      height: Math.round(VIEW_HEIGHT * zoom),
    });
  }

  function createView(): PlatformView {
    const created = new WebContentsView({
      webPreferences: { ...SANDBOXED_PAGE, preload: bridgeScriptPath },
    });
    const page = created.webContents;
    guardLocalPage(page);
    created.setBackgroundColor("#00000000");
    created.setVisible(false);
    mainWindow.on("closed", () => {
      if (!page.isDestroyed()) page.close();
    });
    page.ipc.on("find-bar:query", (_event, query) => {
      // The bar sends its query whenever it is opened. If it was still open, the search stays at its current match.
      if (typeof query === "string" && query !== latest?.query) search(query, { findNext: true });
    });
    page.ipc.on("find-bar:step", (_event, request) => {
      const { query, forward } = Object(request) as Record<string, unknown>;
      if (typeof query === "string" && typeof forward === "boolean") search(query, { findNext: false, forward });
    });
    page.ipc.on("find-bar:close", close);
    // Sets the zoom again: Chromium stores it for each address, and the page has its address only now.
    page.once("did-navigate", syncBounds);
    page.once("did-finish-load", () => {
      isPageLoaded = true;
    });
    // If the crashed page stayed, the bar would take the keyboard focus and ignore every key.
    page.on("render-process-gone", () => {
      close();
      view = null;
      isPageLoaded = false;
      if (!mainWindow.isDestroyed()) mainWindow.contentView.removeChildView(created);
      if (!page.isDestroyed()) page.close();
    });
    page.loadFile(pagePath).catch((error: unknown) => {
      console.warn(LOG_TAG, "failed to load find bar page", { error: errorMessage(error) });
    });
    return created;
  }

  /** Electron's `findNext` is true for a new search and false for a step within it. */
  function search(query: string, options: { findNext: boolean; forward?: boolean }): void {
    if (!isOpen || host.isDestroyed()) return;
    if (query) {
      latest = { query, requestId: host.findInPage(query, options) };
    } else {
      latest = null;
      host.stopFindInPage("clearSelection");
    }
  }
}
