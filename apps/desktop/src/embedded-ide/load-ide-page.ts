import type { DesktopEmbeddedIdeState } from "../bridge/contract/embedded-ide.ts";
import type { PlatformWebContents } from "../platform/web-contents.ts";
import { originOf } from "./guard-ide-session.ts";

/** Chromium's error code for a load that was cancelled, or replaced by another one. */
const ABORTED = -3;
/** The longest time for a load, since a single picture that never arrives would keep it from ending. */
const LOAD_LIMIT_MS = 60_000;

type ErrorCode = DesktopEmbeddedIdeState["errorCode"];

export interface IdePageLoads {
  log(event: string, details: object): void;
  /** Called when the page's phase or error code may have changed. */
  onChange(): void;
  /** The gateway's origin. */
  origin: string;
}

/** Loads an IDE's page, and follows this load and all later ones. */
export function loadIdePage(page: PlatformWebContents, { log, onChange, origin }: IdePageLoads) {
  let isLoading = true;
  /** How the last load ended; null while the first one runs. */
  let outcome: { errorCode: ErrorCode } | null = null;
  /** The latest document's HTTP status; null until it arrives. */
  let statusCode: number | null = null;
  let loadTimer: NodeJS.Timeout | undefined;
  /** The number of loads that failed in a row. A load that timed out counts twice: a reload would hang, too. */
  let failedLoads = 0;
  let isForgotten = false;

  page.on("did-start-navigation", ({ isMainFrame, isSameDocument, url }) => {
    // A navigation to another origin is prevented after this event, and the page stays as it is.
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
    // `loadURL` also fails if the IDE navigates to another of its pages before the first one has loaded.
    if (isLoading && !page.isDestroyed() && !page.isLoadingMainFrame()) endLoad("remote_unavailable");
  });

  return {
    isLoading: () => isLoading,
    /** Whether another reload would fail, too: the page hangs, or has gone to an address that fails. */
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
    /** Stops reporting changes. */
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

  /** Returns false if no document of the IDE has arrived: loading also finishes for Chromium's own error page. */
  function showDocument(): boolean {
    if (statusCode === null || originOf(page.getURL()) !== origin) return false;
    endLoad(statusCode >= 400 ? "remote_unavailable" : null);
    return true;
  }

  /** Ends a load that leaves the old document in place, such as a download or one that the page prevents. */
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
