import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { navigationLog } from "./navigation-log.ts";
import type { NavigationOverlayView } from "./navigation-overlay-view.ts";
import { isAwaitingPage, type PageProgress } from "./page-progress.ts";
import { createPresentationWatch } from "./presentation-watch.ts";
import { createReachabilityWatch, type ReachabilityCheck } from "./reachability-watch.ts";
import { LONGEST_PROBE_MS, type StartUrlProbe } from "./start-url-probe.ts";
import {
  diagnoseNavigation,
  isSameDocument,
  type NavigationDiagnostic,
  type NavigationKind,
  type PresentationSource,
  retargetNavigation,
  startNavigation,
  type TrackedNavigation,
} from "./tracked-navigation.ts";
import { ERR_ABORTED, ERR_TIMED_OUT, getWindowUrl } from "./window-queries.ts";

/** How long another site may take to answer before the overlay offers the way back. */
const OTHER_SITE_PATIENCE_MS = 30_000;

/**
 * Covers the main window from the start of a navigation until the web application's new document has shown itself, and
 * when another site can't be reached.
 */
export interface MainWindowNavigationOverlay {
  /** Whether the web application hasn't shown itself yet in the current document, or in the one on its way. */
  isWaiting(): boolean;
  /** Call when the client has refused a navigation of the page. */
  noteRefusal(): void;
  /** The page reports that it shows something. True if the report is accepted. */
  reportRendererPresentationReady(rendererUrl: string): boolean;
  /** Accepted only from the overlay's own page, while it offers the button. */
  retryNow(requestingPage: PlatformWebContents, retry: () => void): boolean;
  updateAppearance(appearance: { backgroundColor: string }): void;
  syncZoom(): void;
}

export interface FinishedNavigation {
  diagnostic: NavigationDiagnostic;
  navigationKind: NavigationKind;
  presentationSource: PresentationSource;
  targetUrl: string;
}

export interface NavigationOverlayDeps {
  /** Only the app's pages are covered: nothing tells when other sites, such as a company's sign-in page, are ready. */
  isAllowedAppUrl(url: string): boolean;
  isBootPageUrl(url: string): boolean;
  isOtherSite(url: string): boolean;
  mainWindow: PlatformWindow;
  onNavigationFinished(navigation: FinishedNavigation): void;
  /** Called when loading ends with a presented document on screen, such as the old one after a refused navigation. */
  onPresentedDocumentKept(): void;
  onPresentationUnavailable(reason: string): void;
  presentationDelayMs: { first: number; final: number };
  probePresentation(): Promise<unknown>;
  probeUrl: StartUrlProbe;
  resolveNavigationKind(): NavigationKind;
  /** Loads the web application again, behind the boot page. */
  startOver(): void;
  showsWebApplication(): boolean;
  progress: PageProgress;
  view: NavigationOverlayView;
}

export function createMainWindowNavigationOverlay(deps: NavigationOverlayDeps): MainWindowNavigationOverlay {
  const { isAllowedAppUrl, isBootPageUrl, isOtherSite, mainWindow, presentationDelayMs, progress, view } = deps;
  const page = mainWindow.webContents;
  let nextId = 1;
  let active: TrackedNavigation | null = null;
  /** Another site's page failed. Nobody tries it again, so the overlay offers the way back. */
  let isStranded = false;
  let otherSiteTimer: NodeJS.Timeout | undefined;
  let abortObserved = false;
  let abortTimer: NodeJS.Timeout | undefined;

  const reachability = createReachabilityWatch({
    getTargetUrl: () => active?.targetUrl ?? null,
    onChecked: recordReachability,
    onSlow: () => view.getPhase() === "reloading" && view.showPhase("reloading-slow"),
    probe: deps.probeUrl,
  });
  const presentation = createPresentationWatch({
    delayMs: presentationDelayMs,
    onPending(bootstrapState) {
      const finalDeadlineMs = presentationDelayMs.final;
      if (active) navigationLog.presentationPending(active, { bootstrapState, finalDeadlineMs });
    },
    onPresented: () => complete("legacy-root"),
    onUnavailable: requestRecovery,
    probe: deps.probePresentation,
  });

  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (!isMainFrame || isSameDocument) return;
    if (getWindowUrl(mainWindow) === "about:blank" || isBootPageUrl(url)) return;
    clearTimeout(otherSiteTimer);
    if (isAllowedAppUrl(url)) {
      begin(url);
    } else {
      cancelReplaced();
      otherSiteTimer = setTimeout(() => {
        // If a sign-in page is on screen already, it stays usable, so don't cover it.
        if (isAwaitingPage(progress) && !isOtherSite(getWindowUrl(mainWindow))) strand(url, ERR_TIMED_OUT);
      }, OTHER_SITE_PATIENCE_MS).unref();
    }
  });
  page.on("did-navigate", (_event, url) => {
    clearTimeout(otherSiteTimer);
    // A sign-in starts at the web application's address, then redirects to another site, which stays uncovered.
    if (isOtherSite(url)) cancelReplaced();
    // A redirect may have changed the address.
    else if (active && isAllowedAppUrl(url)) retarget(active, url);
    if (isStranded && !active) view.hide();
    isStranded = false;
    // Sets the keyboard focus again: a new document takes it, even below the overlay.
    view.syncFocus();
  });
  // Follows the web application's router, which can set its own address before the document is complete.
  page.on("did-navigate-in-page", (_event, url, isMainFrame) => {
    if (active && isMainFrame) active.targetUrl = url;
  });
  page.on("did-fail-load", (_event, code, _text, url, isMainFrame) => {
    if (isMainFrame) observeFailure(code, url, "did-fail-load");
  });
  page.on("did-fail-provisional-load", (_event, code, _text, url, isMainFrame) => {
    if (isMainFrame) observeFailure(code, url, "did-fail-provisional-load");
  });
  page.on("did-finish-load", finishDocument);
  page.on("did-stop-loading", settle);
  // Covers a navigation that began while the window was hidden.
  mainWindow.on("show", cover);
  mainWindow.on("closed", () => {
    clearTimeout(otherSiteTimer);
    takeActive();
  });

  return {
    isWaiting: () => active !== null,
    noteRefusal: settleSoon,

    reportRendererPresentationReady(rendererUrl) {
      const isExpected =
        active !== null &&
        !active.failureObserved &&
        // While a navigation is on its way, the old document may still report, and can have the same address.
        progress.nextUrl === null &&
        isSameDocument(rendererUrl, active.targetUrl) &&
        isSameDocument(rendererUrl, getWindowUrl(mainWindow));
      if (isExpected) complete("signal");
      return isExpected;
    },

    retryNow(requestingPage, retry) {
      const phase = view.getPhase();
      const offersRetry = active && (phase === "reloading-slow" || phase === "reloading-unreachable");
      if ((!offersRetry && !isStranded) || !view.isPage(requestingPage)) return false;
      if (active) navigationLog.retryRequested(active, phase);
      cancel("retry-requested");
      retry();
      return true;
    },

    updateAppearance: ({ backgroundColor }) => view.setBackgroundColor(backgroundColor),
    syncZoom: view.fit,
  };

  function begin(targetUrl: string): void {
    isStranded = false;
    forgetAbort();
    if (active) {
      retarget(active, targetUrl);
    } else {
      active = startNavigation(nextId++, deps.resolveNavigationKind(), targetUrl);
      view.showPhase("reloading");
      reachability.start();
    }
    cover();
  }

  function retarget(navigation: TrackedNavigation, targetUrl: string): void {
    retargetNavigation(navigation, targetUrl);
    presentation.stop();
  }

  function cover(): void {
    if (!active && !isStranded) return;
    if (view.show() && active) navigationLog.shown(active);
    view.syncFocus();
  }

  function strand(url: string, errorCode: number): void {
    if (isStranded) return;
    cancelReplaced();
    isStranded = true;
    view.showPhase("other-site-unreachable");
    cover();
    navigationLog.stranded(url, errorCode);
  }

  function recordReachability({ ok, detail, durationMs }: ReachabilityCheck): void {
    if (!active) return;
    active.probeCount += 1;
    active.reachability = ok ? "reachable" : "unreachable";
    view.showPhase(ok ? "reloading-slow" : "reloading-unreachable");
    navigationLog.reachabilityChecked(active, durationMs, detail);
    // Starts over: the service answers the probe, so it must have lost the page's earlier request.
    if (ok && progress.nextUrl !== null && Date.now() - active.requestedAtMs > LONGEST_PROBE_MS) {
      cancel("unanswered");
      deps.startOver();
    }
  }

  function finishDocument(): void {
    if (!active) return;
    if (!isSameDocument(getWindowUrl(mainWindow), active.targetUrl)) cancelReplaced();
    else if (!active.failureObserved) {
      active.documentFinished = true;
      presentation.start();
    }
  }

  /** Call when loading has stopped. The old document may still be there, as after a link that opened in the browser. */
  function settle(): void {
    if (isAwaitingPage(progress)) return;
    if (active && !active.failureObserved && !active.documentFinished) {
      cancel(abortObserved ? "aborted" : "stopped-without-completion");
    }
    if (active || !deps.showsWebApplication()) return;
    if (progress.isPresented) {
      deps.onPresentedDocumentKept();
    } else {
      begin(getWindowUrl(mainWindow));
      finishDocument();
    }
  }

  function complete(presentationSource: PresentationSource): void {
    const navigation = takeActive();
    if (!navigation) return;
    progress.isPresented = true;
    const diagnostic = diagnoseNavigation(navigation, { delayedStatusShown: view.getPhase() !== "reloading" });
    view.hide();
    const { kind: navigationKind, targetUrl } = navigation;
    deps.onNavigationFinished({ diagnostic, navigationKind, presentationSource, targetUrl });
    navigationLog.hidden(navigation, { currentUrl: getWindowUrl(mainWindow), presentationSource, ...diagnostic });
  }

  /** The overlay stays up until the boot page has taken the place of the broken document. */
  function requestRecovery(reason: string): void {
    if (!active || active.failureObserved) return;
    active.failureObserved = true;
    reachability.stop();
    presentation.stop();
    navigationLog.presentationUnavailable(active, reason);
    deps.onPresentationUnavailable(reason);
  }

  function observeFailure(code: number, url: string, failureEvent: string): void {
    if (code !== ERR_ABORTED && isOtherSite(url)) strand(url, code);
    if (code === ERR_ABORTED) {
      settleSoon();
      if (active) navigationLog.abortObserved(active, { failureEvent, isMainFrameLoading: isAwaitingPage(progress) });
      return;
    }
    if (!active) return;
    forgetAbort();
    if (active.kind === "reload") {
      requestRecovery(`main frame reload failed (${code})`);
    } else {
      // Only notes the failure: `MainWindowLoad` itself retries the first load.
      active.failureObserved = true;
      presentation.stop();
    }
  }

  function cancelReplaced(): void {
    cancel(active?.failureObserved ? "replaced-after-failure" : "replaced-before-presentation");
  }

  function cancel(reason: string): void {
    const navigation = takeActive();
    if (!navigation) return;
    view.hide();
    navigationLog.canceled(navigation, reason);
  }

  function takeActive(): TrackedNavigation | null {
    const navigation = active;
    active = null;
    forgetAbort();
    reachability.stop();
    presentation.stop();
    return navigation;
  }

  /** Waits a tick: a navigation that replaces the aborted one has started by then, and keeps the overlay up. */
  function settleSoon(): void {
    abortObserved = true;
    clearTimeout(abortTimer);
    abortTimer = setTimeout(settle, 0).unref();
  }

  function forgetAbort(): void {
    abortObserved = false;
    clearTimeout(abortTimer);
  }
}
