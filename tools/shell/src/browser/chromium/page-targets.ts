import { setTimeout as sleep } from "node:timers/promises";
import type { ProtocolConnection, ProtocolSession } from "./connection.ts";
import { endHungProcess } from "./end-hung-process.ts";
import type { Payload } from "./protocol.ts";

/** A page of Chromium: a tab in a window of its own, or a hidden page without a window. */
export interface PageTarget {
  id: string;
  session: ProtocolSession;
  /** Resolves when the page has gone, whoever closed it. */
  ended: Promise<void>;
  onCrash: (crash: Payload<"Target.targetCrashed">) => void;
  /** Called with each new service worker of the page, which waits for `Runtime.runIfWaitingForDebugger`. */
  onWorker: (worker: ProtocolSession) => void;
  /** How many inspectors are open on the page. */
  watchers: number;
  close(): void;
  endHungProcess(): void;
}

export interface PageTargets {
  get(targetId: string): PageTarget | undefined;
  open(options?: { browserContextId?: string; hidden?: boolean }): Promise<PageTarget>;
}

/** Events that show that a page is still loading. */
const ACTIVITY = [
  "Fetch.requestPaused",
  "Page.frameNavigated",
  "Page.loadEventFired",
  "Runtime.bindingCalled",
] as const;
const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
const QUIET_MS = 150;
const FIRST_PAGE_PATIENCE_MS = 1_000;

/** Hands out pages; a window that a page opens by itself is closed before it can send a request. */
export function trackPageTargets(connection: ProtocolConnection): PageTargets {
  const attached = new Map<string, { target: PageTarget; end: () => void }>();
  const opening = new Set<Promise<unknown>>();
  const firstTab = Promise.withResolvers<PageTarget>();
  let firstTabTaken = false;
  /** Resolves when the first window's page is quiet. Other windows wait for that, as they would slow it down. */
  let firstPage: Promise<unknown> = Promise.resolve();

  connection.on("Target.attachedToTarget", ({ sessionId, targetInfo, waitingForDebugger }) => {
    const session = connection.session(sessionId);
    if (targetInfo.openerId) return refuse(session, targetInfo.targetId);
    const ended = Promise.withResolvers<void>();
    const target: PageTarget = {
      id: targetInfo.targetId,
      session,
      ended: ended.promise,
      onCrash: () => {},
      onWorker: resume,
      watchers: 0,
      close: () => void connection.send("Target.closeTarget", { targetId: targetInfo.targetId }).catch(() => {}),
      endHungProcess: () => void endHungProcess(connection).catch(() => {}),
    };
    attached.set(target.id, { target, end: ended.resolve });
    session.on("Target.attachedToTarget", ({ sessionId, targetInfo: { type } }) => {
      const worker = connection.session(sessionId);
      if (type === "service_worker") target.onWorker(worker);
      else resume(worker);
    });
    session.on("Target.detachedFromTarget", (worker) => connection.forget(worker.sessionId));
    // Attaches to all workers: Chromium also pauses those that a filter excludes, and nobody could resume them.
    session.send("Target.setAutoAttach", AUTO_ATTACH).catch(() => {});
    if (!waitingForDebugger) firstTab.resolve(target);
    // Resumes a page that another debugging client opened, once it's clear that it isn't one of ours.
    else void Promise.allSettled(opening).then(() => resume(session));
  });
  connection.on("Target.detachedFromTarget", ({ sessionId, targetId }) => {
    connection.forget(sessionId);
    if (!targetId) return;
    attached.get(targetId)?.end();
    attached.delete(targetId);
  });
  connection.on("Target.targetCrashed", (crash) => attached.get(crash.targetId)?.target.onCrash(crash));
  const filter = [{ type: "page" }];
  connection.send("Target.setAutoAttach", { ...AUTO_ATTACH, filter }).catch(firstTab.reject);
  connection.send("Target.setDiscoverTargets", { discover: true, filter }).catch(() => {});
  // Prevents an unhandled rejection if no window waits for the first tab. The launcher reports the failed start.
  firstTab.promise.catch(() => {});

  return { open, get: (targetId) => attached.get(targetId)?.target };

  /** The first window takes the tab with which Chromium starts, which saves opening another. */
  function open({ browserContextId, hidden = false }: Parameters<PageTargets["open"]>[0] = {}): Promise<PageTarget> {
    if (!browserContextId && !hidden && !firstTabTaken) {
      firstTabTaken = true;
      firstPage = Promise.race([
        firstTab.promise.then(({ session }) => untilQuiet(session)),
        sleep(FIRST_PAGE_PATIENCE_MS, undefined, { ref: false }),
      ]);
      return firstTab.promise;
    }
    const created = create();
    opening.add(created);
    void created.catch(() => {}).then(() => opening.delete(created));
    return created;

    async function create(): Promise<PageTarget> {
      if (!hidden) await firstPage;
      const context = browserContextId ? { browserContextId } : {};
      // A background window leaves the focus where it is.
      const openWindow = () =>
        connection.send("Target.createTarget", { url: "about:blank", newWindow: true, background: true, ...context });
      const openHidden = () => connection.send("Target.createTarget", { url: "about:blank", hidden: true, ...context });
      // Chromium opens hidden pages only while it has a window. If it has none, this page gets a window, too.
      const { targetId } = await (hidden ? openHidden().catch(openWindow) : openWindow());
      // Chromium attaches by itself only to pages that could be seen.
      if (!attached.has(targetId)) await connection.send("Target.attachToTarget", { targetId, flatten: true });
      const entry = attached.get(targetId);
      if (!entry) throw new Error("Chromium closed a new page.");
      return entry.target;
    }
  }
}

function untilQuiet(session: ProtocolSession): Promise<void> {
  return new Promise((resolve) => {
    let isQuiet = false;
    const timer = setTimeout(() => {
      isQuiet = true;
      resolve();
    }, QUIET_MS).unref();
    for (const event of ACTIVITY) session.on(event, () => isQuiet || timer.refresh());
  });
}

function resume(session: ProtocolSession): void {
  session.send("Runtime.runIfWaitingForDebugger").catch(() => {});
}

function refuse(session: ProtocolSession, targetId: string): void {
  const ignore = () => {};
  session.send("Fetch.enable", { patterns: [{}] }).catch(ignore);
  // Lets the new window start before it is closed: otherwise, the page that opened it would hang.
  resume(session);
  session.send("Target.closeTarget", { targetId }).catch(ignore);
}
