import type { PageChannel } from "../chromium/page-channel.ts";
import type { PageTarget } from "../chromium/page-targets.ts";
import type { Payload } from "../chromium/protocol.ts";
import { createEvent } from "../create-event.ts";
import { createFrames, type Frame } from "./frames.ts";
import { createLoad, type Load } from "./load.ts";
import { ABORTED, FAILED, type NetError, netError, netErrorOfReason } from "./net-errors.ts";

export interface Navigation {
  load(url: string): Promise<void>;
  reload(options: { ignoreCache: boolean }): void;
  /** What an address bar would show: the target of a load that the client started, else the document's address. */
  url(): string;
  isLoadingMainFrame(): boolean;
  isLoading(): boolean;
  mainFrame(): Frame;
  frame(frameId: string): Frame | null;
  /** Asks the listeners whether a document may be requested; false when one refused. */
  mayRequest(request: Payload<"Fetch.requestPaused">): boolean;
  /** Resolves when the page is ready for the document. */
  noteResponse(response: Payload<"Fetch.requestPaused">): Promise<void>;
  /** Call it when the page's process has gone, and its loads with it. */
  lose(): void;
}

interface NavigationDeps {
  target: Promise<PageTarget>;
  channel: PageChannel;
  emit(event: string, ...args: unknown[]): void;
  /** Called when the main frame gets a new document, before any event about it. */
  onCommit(url: string): void;
}

/** A navigation of the main frame to a new document, from its start until the document is committed. */
interface Pending {
  url: string;
  /** Chromium's id for the load, which the new document has, too. */
  loaderId: string;
  /** The request that brings the document. */
  requestId: string | null;
  load: Load | null;
  error: NetError | null;
  /** The status of the response that brings the document; -1 without one. */
  statusCode: number;
  /** Whether Chromium has reported that the frame no longer loads. */
  stopped: boolean;
}

const REQUESTED_SCHEMES = new Set(["http:", "https:", "file:"]);

/** Follows the page's documents and raises Electron's events about them, in Electron's order. */
export function createNavigation({ target, channel, emit, onCommit }: NavigationDeps): Navigation {
  const frames = createFrames();
  const loadingFrames = new Set<string>();
  /** Frames that asked for a new document by themselves. */
  const wishes = new Set<string>();
  /** Loads that the client asked for and that Chromium has not started yet. */
  const ordered: Load[] = [];
  /**
   * Resolves when the page's process knows its injected scripts and event listeners. Earlier documents would lack them.
   */
  let prepared: Promise<unknown> | null = null;
  let pending: Pending | null = null;
  /** The load whose document is committed, but still loading. */
  let finishing: Load | null = null;
  let documentRequestId: string | null = null;
  let mainFrameLoads = false;
  let committedUrl = "";
  let showsErrorPage = false;
  let isAnnouncing = false;

  target.then(
    ({ id }) => frames.begin(id),
    () => {},
  );
  channel.on("Page.frameAttached", ({ frameId, parentFrameId }) => frames.attach(frameId, parentFrameId));
  channel.on("Page.frameDetached", ({ frameId, reason }) => {
    if (reason === "swap") return;
    frames.detach(frameId);
    stopLoading(frameId);
  });
  channel.on("Page.frameRequestedNavigation", ({ frameId, disposition }) => {
    if (disposition === "currentTab") wishes.add(frameId);
  });
  channel.on("Page.frameStartedNavigating", start);
  channel.on("Page.frameStartedLoading", ({ frameId }) => loadingFrames.add(frameId));
  channel.on("Page.frameStoppedLoading", ({ frameId }) => stopLoading(frameId));
  channel.on("Page.frameNavigated", commit);
  channel.on("Page.navigatedWithinDocument", ({ frameId, url }) => {
    const frame = frames.get(frameId);
    if (!frame) return;
    const isMainFrame = frame.parent === null;
    frame.url = url;
    announce({ url, isMainFrame, isSameDocument: true });
    if (isMainFrame) {
      committedUrl = url;
      if (ordered[0]?.isFor(url)) ordered.shift()?.finish();
    }
    emit("did-navigate-in-page", createEvent(), url, isMainFrame);
  });
  channel.on("Page.domContentEventFired", () => {
    if (!showsErrorPage) emit("dom-ready");
  });
  channel.on("Page.loadEventFired", () => {
    // An error page finishes like any other.
    emit("did-finish-load");
    finishing?.finish();
    finishing = null;
  });

  return {
    load,
    reload: ({ ignoreCache }) => {
      if (!committedUrl) return;
      order(createLoad(committedUrl, false), () => channel.send("Page.reload", { ignoreCache }));
    },
    url: () => ordered.at(-1)?.url ?? (pending?.load ? pending.url : committedUrl),
    isLoadingMainFrame: () => ordered.length > 0 || mainFrameLoads,
    isLoading: () => ordered.length > 0 || mainFrameLoads || loadingFrames.size > 0,
    mainFrame: frames.main,
    frame: frames.get,
    mayRequest,
    noteResponse: async ({ requestId, responseErrorReason, responseStatusCode = -1 }) => {
      if (pending?.requestId === requestId) pending.statusCode = responseStatusCode;
      if (responseErrorReason) {
        const error = netErrorOfReason(responseErrorReason);
        if (pending?.requestId === requestId) pending.error = error;
        else if (documentRequestId === requestId) breakOff(error);
      }
      await prepared;
    },
    lose: () => {
      const wasLoading = loadingFrames.size > 0 || mainFrameLoads;
      loadingFrames.clear();
      mainFrameLoads = false;
      pending?.load?.fail(FAILED);
      finishing?.fail(FAILED);
      pending = finishing = null;
      if (wasLoading) emit("did-stop-loading");
    },
  };

  function load(url: string): Promise<void> {
    if (isAnnouncing) throw new Error("Electron refuses a load from within did-start-navigation.");
    const started = createLoad(url, true);
    order(started, async () => {
      prepared ??= channel.send("Page.getFrameTree").catch(() => {});
      // Documents that need a request wait for `prepared` in `noteResponse`. Others load at once, so they wait here.
      if (!REQUESTED_SCHEMES.has(URL.parse(url)?.protocol ?? "")) await prepared;
      const { errorText, loaderId } = await channel.send("Page.navigate", { url });
      // The page only moves within its document. The event about that follows.
      if (!errorText && !loaderId) return "moves";
      if (!errorText || pending?.load !== started) return;
      // An aborted load ends here, as it gets no error page. Other errors are reported with their error page.
      pending.error = netError(errorText);
      if (pending.error.code !== ABORTED.code) return;
      const { stopped } = pending;
      dropPending(ordered.length > 0 ? ABORTED : FAILED);
      if (stopped) stopLoading(frames.main().id);
    });
    return started.settled;
  }

  function order(load: Load, send: () => Promise<unknown>): void {
    ordered.push(load);
    const settle = (error: NetError) => {
      // Usually, Chromium has already started this load, so it's no longer in the list.
      const index = ordered.indexOf(load);
      if (index < 0) return;
      ordered.splice(index, 1);
      if (error !== ABORTED) fail(load.url, error, true);
      load.fail(error);
    };
    send().then(
      (outcome) => {
        if (outcome !== "moves") settle(ABORTED);
      },
      (error: Error) => settle(/invalid URL/i.test(error.message) ? netError("ERR_INVALID_URL") : FAILED),
    );
  }

  function start({ frameId, loaderId, url, navigationType }: Payload<"Page.frameStartedNavigating">): void {
    if (navigationType === "sameDocument" || navigationType === "historySameDocument") return;
    const isMainFrame = frameId === frames.main().id;
    const isOurs = isMainFrame && ordered[0] !== undefined && (ordered[0].isFor(url) || !wishes.has(frameId));
    if (isMainFrame) {
      dropPending(ABORTED);
      finishing?.fail(ABORTED);
      finishing = null;
      mainFrameLoads = true;
      const load = (isOurs && ordered.shift()) || null;
      pending = { url, loaderId, requestId: null, load, error: null, statusCode: -1, stopped: false };
    }
    announce({ url, isMainFrame, isSameDocument: false });
    // Documents of other schemes send no request that `mayRequest` could refuse.
    if (isMainFrame && !REQUESTED_SCHEMES.has(new URL(url).protocol) && !mayStart(url)) {
      channel.post("Page.stopLoading");
    }
  }

  function announce(navigation: { url: string; isMainFrame: boolean; isSameDocument: boolean }): void {
    isAnnouncing = true;
    try {
      emit("did-start-navigation", createEvent(navigation));
    } finally {
      isAnnouncing = false;
    }
  }

  function mayRequest({ frameId, request, requestId, redirectedRequestId }: Payload<"Fetch.requestPaused">): boolean {
    if (frameId !== frames.main().id) return true;
    if (pending) pending.requestId = requestId;
    const url = request.url + (request.urlFragment ?? "");
    if (redirectedRequestId) return ask("will-redirect", url);
    return mayStart(url);
  }

  /** The client is asked only about navigations that the page itself wants. */
  function mayStart(url: string): boolean {
    const isWish = wishes.delete(frames.main().id) && !pending?.load;
    return !isWish || ask("will-navigate", url);
  }

  function ask(event: "will-navigate" | "will-redirect", url: string): boolean {
    const details = createEvent({ url, isMainFrame: true });
    emit(event, details);
    return !details.defaultPrevented;
  }

  function commit({
    frame: { id, loaderId, parentId, url: bareUrl, urlFragment = "", unreachableUrl },
  }: Payload<"Page.frameNavigated">) {
    const url = unreachableUrl ?? bareUrl + urlFragment;
    const isMainFrame = parentId === undefined;
    frames.commit(id, parentId, url);
    wishes.delete(id);
    if (!isMainFrame) {
      if (unreachableUrl) fail(url, FAILED, false);
      return;
    }
    // A replaced load may still bring its document. `pending` is then the newer load, whose document follows.
    const done = pending?.loaderId === loaderId ? pending : null;
    if (done) pending = null;
    documentRequestId = done?.requestId ?? null;
    committedUrl = url;
    showsErrorPage = unreachableUrl !== undefined;
    onCommit(url);
    if (showsErrorPage) {
      const error = done?.error ?? FAILED;
      fail(url, error, true);
      done?.load?.fail(error);
    } else {
      finishing = done?.load ?? null;
      emit("did-navigate", createEvent(), url, done?.statusCode ?? -1);
      // The response may have broken off before the document was committed.
      if (done?.error) breakOff(done.error);
    }
  }

  /** Reports that a committed document can't load completely. */
  function breakOff(error: NetError): void {
    if (error.code === ABORTED.code) return;
    emit("did-fail-load", createEvent(), error.code, error.name, committedUrl, true);
    finishing?.fail(error);
    finishing = null;
  }

  function stopLoading(frameId: string): void {
    if (frameId === frames.main().id && pending?.load?.isCommanded) {
      // What stopped may be a new window's blank page. The answer to `Page.navigate` says whether this load failed.
      pending.stopped = true;
      return;
    }
    const wasLoading = loadingFrames.delete(frameId);
    if (frameId === frames.main().id) {
      mainFrameLoads = false;
      // The load stopped without a new document: it was refused or downloaded, or has nothing to show.
      dropPending(FAILED);
      finishing?.fail(FAILED);
      finishing = null;
    }
    if (wasLoading && loadingFrames.size === 0) emit("did-stop-loading");
  }

  /** Fails the pending load, which brought no document, without an event. `ABORTED` means that another replaced it. */
  function dropPending(error: NetError): void {
    const load = pending?.load;
    pending = null;
    load?.fail(error);
  }

  function fail(url: string, { code, name }: NetError, isMainFrame: boolean): void {
    emit("did-fail-provisional-load", createEvent(), code, name, url, isMainFrame);
    // As in Electron, the warning has the whole address.
    process.emitWarning(`Failed to load URL: ${url} with error: ${name}`, "electron");
    emit("did-fail-load", createEvent(), code, name, url, isMainFrame);
  }
}
