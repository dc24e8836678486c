import type { DesktopEmbeddedIdeState } from "../bridge/contract/embedded-ide.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import { originOf } from "./guard-ide-session.ts";

/** A load that was given up, or replaced by another one. */
const ABORTED = -3;
/** A single picture that never arrives keeps a load from ending. */
const LOAD_LIMIT_MS = 60_000;

type ErrorCode = DesktopEmbeddedIdeState["errorCode"];

export interface IdePageLoads {
  log(event: string, details: object): void;
  /** The page has got further, or nowhere. */
  onChange(): void;
  /** Of the gateway. */
  origin: string;
}

/** Loads an IDE's page, and follows this load and all later ones. */
export function loadIdePage(page: PlatformWebContents, { log, onChange, origin }: IdePageLoads) {
  let isLoading = true;
  /** What the page shows while nothing loads; null until the first load has ended. */
  let outcome: { errorCode: ErrorCode } | null = null;
  /** Of the latest document; null until it is there. */
  let statusCode: number | null = null;
  let loadTimer: NodeJS.Timeout | undefined;
  /** In a row. */
  let failedLoads = 0;
  let isForgotten = false;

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

  limitLoad();
  page.loadURL(origin).catch(() => {
    // An IDE may lead to another of its addresses before the first one is there.
    if (isLoading && !page.isDestroyed() && !page.isLoadingMainFrame()) endLoad("remote_unavailable");
  });

  return {
    isLoading: () => isLoading,
    /** Another reload would come to nothing, too: the page hangs, or has gone to an address that fails. */
    isStuck: () => failedLoads > 1,
    getErrorCode: (): ErrorCode => (isLoading ? null : (outcome?.errorCode ?? null)),
    getPhase() {
      if (isLoading) return outcome ? "reconnecting" : "connecting";
      return outcome?.errorCode ? "error" : "ready";
    },
    reload({ ignoreCache }: { ignoreCache: boolean }): void {
      beginLoad();
      if (ignoreCache) page.reloadIgnoringCache();
      else page.reload();
    },
    /** Nobody hears of the page any more. */
    forget(): void {
      isForgotten = true;
      clearTimeout(loadTimer);
    },
  };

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

  /** False when there is none: Chromium's own page about a failure finishes, too. */
  function showDocument(): boolean {
    if (statusCode === null || originOf(page.getURL()) !== origin) return false;
    endLoad(statusCode >= 400 ? "remote_unavailable" : null);
    return true;
  }

  /** A load that comes to nothing, such as a download or one that the page objects to, leaves what was there. */
  function dropLoad(): void {
    if (isLoading && outcome) endLoad(outcome.errorCode);
  }

  function endLoad(errorCode: ErrorCode): void {
    if (isForgotten) return;
    if (!outcome && errorCode) log("view", { errorCode, status: "load_failed" });
    clearTimeout(loadTimer);
    failedLoads = errorCode ? failedLoads + Number(isLoading) : 0;
    isLoading = false;
    outcome = { errorCode };
    onChange();
  }
}
