import type { PlatformEvent, Rectangle } from "../../platform/events.ts";
import type { PlatformSession } from "../../platform/session.ts";
import type { CancellableNavigation, KeyInput, PlatformWebContents } from "../../platform/web-contents.ts";
import type { PlatformViewClass, PlatformWindow } from "../../platform/windows.ts";
import { SANDBOXED_PAGE } from "../../security/sandboxed-page.ts";
import type { DesktopEmbeddedIdeState } from "../bridge/contract/embedded-ide.ts";
import type { ExternalOpener } from "../external-opener.ts";
import { guardIdeSession, originOf } from "./guard-ide-session.ts";

const BACKGROUND_COLOR = "#09090b";
/** A load that was given up, or replaced by another one. */
const ABORTED = -3;
/** A single picture that never arrives keeps a load from ending. */
const LOAD_LIMIT_MS = 60_000;
/** Between two pages that the IDE opens in the person's browser. */
const OPENING_PAUSE_MS = 1_000;

type ErrorCode = DesktopEmbeddedIdeState["errorCode"];

export interface IdeViewOptions extends Pick<ExternalOpener, "openValidatedExternalUrl"> {
  allowDevTools: boolean;
  bounds: Rectangle;
  capability: string;
  log(event: string, details: object): void;
  /** The page has got further, or nowhere. */
  onChange(): void;
  /** Of the gateway, where the page stays. */
  origin: string;
  partition: string;
  session: PlatformSession;
  WebContentsView: PlatformViewClass;
  window: PlatformWindow;
}

export type IdeView = ReturnType<typeof openIdeView>;

/** Lays the IDE's page over a window's own, hidden at first, and starts to load it. */
export function openIdeView(options: IdeViewOptions) {
  const { log, onChange, openValidatedExternalUrl, origin, partition, session, window } = options;
  const host = window.webContents;
  const view = new options.WebContentsView({
    webPreferences: { ...SANDBOXED_PAGE, devTools: options.allowDevTools, partition },
  });
  const page = view.webContents;
  let { bounds } = options;
  let isLoading = true;
  /** What the page shows while nothing loads; null until the first load has ended. */
  let outcome: { errorCode: ErrorCode } | null = null;
  /** Of the latest document; null until it is there. */
  let statusCode: number | null = null;
  let loadTimer: NodeJS.Timeout | undefined;
  /** In a row. */
  let failedLoads = 0;
  let returnsKeys = false;
  let isClosed = false;

  const releaseSession = guardIdeSession(session, { ...options, page });
  view.setBackgroundColor(BACKGROUND_COLOR);
  view.setBounds(bounds);
  view.setVisible(false);
  keepOnGateway();
  followLoads();
  window.contentView.addChildView(view);
  host.on("before-input-event", keepKeys);
  limitLoad();
  log("view", { status: "created" });
  page.loadURL(origin).catch(() => {
    // An IDE may lead to another of its addresses before the first one is there.
    if (isLoading && !page.isDestroyed() && !page.isLoadingMainFrame()) endLoad("remote_unavailable");
  });

  return {
    /** A page that loads again is hidden, and the window's own stands in for it. */
    isPage: (contents: PlatformWebContents) => contents === page || (contents === host && isLoading && returnsKeys),
    isAlive: () => !page.isDestroyed(),
    /** Another reload would come to nothing, too: the page hangs, or has gone to an address that fails. */
    isSpent: () => page.isDestroyed() || failedLoads > 1,
    getErrorCode: (): ErrorCode => (isLoading ? null : (outcome?.errorCode ?? null)),
    getPhase() {
      if (isLoading) return outcome ? "reconnecting" : "connecting";
      return outcome?.errorCode ? "error" : "ready";
    },
    hasRoom: () => bounds.width > 0 && bounds.height > 0,
    setBounds(next: Rectangle): void {
      bounds = next;
      view.setBounds(bounds);
    },
    setVisible,
    focus: () => page.focus(),
    reload({ ignoreCache }: { ignoreCache: boolean }): void {
      beginLoad();
      if (ignoreCache) page.reloadIgnoringCache();
      else page.reload();
    },
    close(): void {
      isClosed = true;
      clearTimeout(loadTimer);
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
          // The window or the page has gone before.
        }
      }
    },
  };

  /** Whoever types in the IDE goes on in the window's page while it is hidden, and then comes back. */
  function setVisible(isVisible: boolean): void {
    if (isVisible === view.getVisible()) return;
    const hadKeys = !page.isDestroyed() && page.isFocused();
    view.setVisible(isVisible);
    if (window.isDestroyed() || !window.isFocused()) return;
    if (isVisible && returnsKeys) page.focus();
    if (!isVisible && hadKeys) host.focus();
    returnsKeys = !isVisible && hadKeys;
  }

  /** Whoever has begun to write elsewhere while the page loads stays there. */
  function keepKeys(_event: PlatformEvent, { control, key, meta, type }: KeyInput): void {
    // The keys of a shortcut come up here, one after the other.
    if (isLoading && type === "keyDown" && key.length === 1 && !control && !meta) returnsKeys = false;
  }

  function keepOnGateway(): void {
    let openedAt = 0;
    const openOutside = (url: string, event: "navigation" | "window-open") => {
      try {
        // A page could fill the person's browser. The first one that opens takes the focus, which ends it.
        if (!window.isFocused() || Date.now() < openedAt + OPENING_PAUSE_MS) throw new Error("Nobody asked for it.");
        openValidatedExternalUrl(url, `embedded-ide-${event}`);
        openedAt = Date.now();
      } catch {
        log(event, { status: "blocked" });
      }
    };
    page.setWindowOpenHandler(({ url }) => {
      openOutside(url, "window-open");
      return { action: "deny" };
    });
    const stay = (details: CancellableNavigation) => {
      // The frames within the page are its own affair.
      if (!details.isMainFrame || originOf(details.url) === origin) return;
      details.preventDefault();
      openOutside(details.url, "navigation");
    };
    page.on("will-navigate", stay);
    page.on("will-redirect", stay);
  }

  function followLoads(): void {
    page.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
      // What leads elsewhere is refused next, and the page stays as it is.
      if (isMainFrame && !isSameDocument && originOf(url) === origin) beginLoad();
    });
    page.on("did-navigate", (_event, _url, httpResponseCode) => {
      statusCode = httpResponseCode;
    });
    page.on("did-finish-load", () => void showDocument());
    page.on("did-fail-load", (_event, code, _description, _url, isMainFrame) => {
      if (isMainFrame && code !== ABORTED) endLoad("remote_unavailable");
    });
    page.on("did-stop-loading", dropLoad);
    page.on("will-prevent-unload", dropLoad);
    page.on("render-process-gone", () => endLoad("renderer_crashed"));
    page.on("destroyed", () => endLoad("renderer_crashed"));
  }

  /** False when there is none: Chromium's own page about a failure finishes, too. */
  function showDocument(): boolean {
    if (statusCode === null || originOf(page.getURL()) !== origin) return false;
    endLoad(statusCode >= 400 ? "remote_unavailable" : null);
    return true;
  }

  function limitLoad(): void {
    clearTimeout(loadTimer);
    loadTimer = setTimeout(() => {
      if (showDocument()) return;
      failedLoads += 1;
      endLoad("remote_unavailable");
    }, LOAD_LIMIT_MS).unref();
  }

  function beginLoad(): void {
    statusCode = null;
    limitLoad();
    if (!outcome) return;
    isLoading = true;
    onChange();
  }

  /** A load that comes to nothing, such as a download or one that the page objects to, leaves what was there. */
  function dropLoad(): void {
    if (isLoading && outcome) endLoad(outcome.errorCode);
  }

  function endLoad(errorCode: ErrorCode): void {
    if (isClosed) return;
    if (!outcome && errorCode) log("view", { errorCode, status: "load_failed" });
    clearTimeout(loadTimer);
    failedLoads = errorCode ? failedLoads + Number(isLoading) : 0;
    isLoading = false;
    outcome = { errorCode };
    onChange();
  }
}
