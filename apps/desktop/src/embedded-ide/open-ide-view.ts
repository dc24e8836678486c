import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformDialog } from "../platform/dialog.ts";
import type { PlatformEvent, Rectangle } from "../platform/events.ts";
import type { PlatformSession } from "../platform/session.ts";
import type { KeyInput, PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformViewClass } from "../platform/windows.ts";
import { SANDBOXED_PAGE } from "../security/sandboxed-page.ts";
import { guardIdeSession } from "./guard-ide-session.ts";
import { type IdeLinks, keepIdeOnGateway } from "./keep-ide-on-gateway.ts";
import { type IdePageLoads, loadIdePage } from "./load-ide-page.ts";

const BACKGROUND_COLOR = "#09090b";
/** The least time between two notices, since a page could start downloads again and again. */
const DOWNLOAD_NOTICE_PAUSE_MS = 10_000;

export interface IdeViewOptions extends IdeLinks, IdePageLoads {
  allowDevTools: boolean;
  bounds: Rectangle;
  capability: string;
  dialog: Pick<PlatformDialog, "showMessageBox">;
  partition: string;
  session: PlatformSession;
  WebContentsView: PlatformViewClass;
}

export type IdeView = ReturnType<typeof openIdeView>;

/** Lays the IDE's page over a window's own, hidden at first, and starts to load it. */
export function openIdeView(options: IdeViewOptions) {
  const { partition, session, window } = options;
  const host = window.webContents;
  const view = new options.WebContentsView({
    webPreferences: {
      ...SANDBOXED_PAGE,
      devTools: options.allowDevTools,
      // Loading must not take the focus: the page is still hidden, and the person may be typing elsewhere.
      focusOnNavigation: false,
      partition,
    },
  });
  const page = view.webContents;
  let { bounds } = options;
  let returnsKeys = false;
  let toldOfDownloadsAt = Number.NEGATIVE_INFINITY;

  const releaseSession = guardIdeSession(session, { ...options, onDownload: tellOfDownloads, page });
  view.setBackgroundColor(BACKGROUND_COLOR);
  view.setBounds(bounds);
  view.setVisible(false);
  keepIdeOnGateway(page, options);
  window.contentView.addChildView(view);
  host.on("before-input-event", keepKeys);
  options.log("view", { status: "created" });
  const { forget, isLoading, isStuck, ...loads } = loadIdePage(page, options);

  return {
    ...loads,
    /**
     * True for the IDE's page. While the IDE reloads, it is hidden, and the window's own page has the focus instead:
     * then that page counts, too.
     */
    isPage: (contents: PlatformWebContents) => contents === page || (contents === host && isLoading() && returnsKeys),
    isAlive: () => !page.isDestroyed(),
    /** Whether a reload can't help, and the IDE needs a new view. */
    isSpent: () => page.isDestroyed() || isStuck(),
    hasRoom: () => bounds.width > 0 && bounds.height > 0,
    setBounds(next: Rectangle): void {
      bounds = next;
      view.setBounds(bounds);
    },
    setVisible,
    focus: () => page.focus(),
    close(): void {
      forget();
      releaseSession();
      for (const step of [
        () => host.removeListener("before-input-event", keepKeys),
        () => setVisible(false),
        () => window.contentView.removeChildView(view),
        () => page.close(),
      ]) {
        try {
          step();
        } catch {
          // The window or the page is already gone.
        }
      }
    },
  };

  function tellOfDownloads(): void {
    if (!window.isFocused() || performance.now() - toldOfDownloadsAt < DOWNLOAD_NOTICE_PAUSE_MS) return;
    toldOfDownloadsAt = performance.now();
    const message = "The editor can't save files on this computer.";
    const detail = "Ask an agent for the file, and download it from the thread.";
    options.dialog
      .showMessageBox(window, { type: "info", message, detail, buttons: ["OK"] })
      .catch((error) => options.log("download", { error: errorMessage(error), status: "untold" }));
  }

  /** Hiding the IDE moves its focus to the window's page, and showing it again moves the focus back. */
  function setVisible(isVisible: boolean): void {
    if (isVisible === view.getVisible()) return;
    const hadKeys = !page.isDestroyed() && page.isFocused();
    view.setVisible(isVisible);
    if (window.isDestroyed() || host.isDestroyed() || !window.isFocused()) return;
    if (isVisible && returnsKeys) page.focus();
    if (!isVisible && hadKeys) host.focus();
    returnsKeys = !isVisible && hadKeys;
  }

  /** Leaves the focus in the window's page if the person begins to type there while the IDE loads. */
  function keepKeys(_event: PlatformEvent, { control, key, meta, type }: KeyInput): void {
    // Only key-down events count: the key-up events of a shortcut can arrive after its modifier was released.
    if (isLoading() && type === "keyDown" && key.length === 1 && !control && !meta) returnsKeys = false;
  }
}
