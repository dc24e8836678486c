/*
 * Joins an event emitter, request hooks, permissions and zoom into one session object. The
 * `zoomFactors` option chooses the kind: with it, the session uses Chromium's default context;
 * without it, the first call of `openContext` creates a context of its own, with a socket proxy
 * that runs this session's request hooks. Granting a permission and clearing storage both go
 * through `openContext`, so either can be what creates the context. Clearing can also end it, and
 * a later call then creates another.
 */
import { EventEmitter } from "node:events";
import type { AddressInfo } from "node:net";
import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import type { PageTargets } from "../chromium/page-targets.ts";
import { createEvent } from "../create-event.ts";
import { createPermissions, type Permissions } from "./permissions.ts";
import { PROXY_BYPASS, startSocketProxy } from "./start-socket-proxy.ts";
import { createRequestHooks, type RequestHooks } from "./web-request.ts";
import { createZoom, type Zoom, type ZoomFactors } from "./zoom.ts";

/** Chromium, once it has started. */
export interface ChromiumAccess {
  connection: Promise<ProtocolConnection>;
  targets: Promise<PageTargets>;
}

export interface Session extends PlatformSession {
  readonly webRequest: RequestHooks;
  readonly zoom: Zoom;
  readonly permissions: Pick<Permissions, "request" | "settle">;
  /** Returns Chromium's id of an in-memory session, which begins with the first call; undefined for the default one. */
  openContext(): Promise<string | undefined>;
  /** Emits "will-download" for one of its pages. The file is never saved, as nobody could choose where. */
  tellDownload(): void;
}

export function createSession(
  { connection, targets }: ChromiumAccess,
  /** Only for the default session. Any other lives in memory. */
  { zoomFactors }: { zoomFactors?: ZoomFactors },
): Session {
  const events = new EventEmitter();
  const webRequest = createRequestHooks();
  // Holds the promise, not its result, so that calls which overlap while the context starts share
  // one context and one proxy.
  let context: ReturnType<typeof createContext> | null = null;
  const permissions = createPermissions(connection, openContext);
  return Object.assign(events, {
    openContext,
    webRequest,
    protocol: {
      handle: webRequest.handleScheme,
      unhandle: (scheme: string) => webRequest.handleScheme(scheme, null),
    },
    zoom: createZoom(zoomFactors),
    permissions,
    addWordToSpellCheckerDictionary: () => false,
    clearStorageData: async () => {
      const browserContextId = await openContext();
      // The storage command goes through a page's protocol session, so a hidden page is opened in
      // the same context just to carry it.
      const page = await (await targets).open({ hidden: true, ...(browserContextId ? { browserContextId } : {}) });
      await page.session.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" });
      page.close();
      // The id goes along because the closing isn't awaited: Chromium may still list this page,
      // which mustn't count as a use of the context.
      await endUnusedContext(page.id);
    },
    setDevicePermissionHandler() {},
    setDisplayMediaRequestHandler: permissions.setDisplayMediaHandler,
    setPermissionCheckHandler: permissions.setCheckHandler,
    setPermissionRequestHandler: permissions.setRequestHandler,
    tellDownload: () => void events.emit("will-download", createEvent()),
  });

  async function openContext(): Promise<string | undefined> {
    // Callers leave out the context id when they get undefined, which makes Chromium use its
    // default context. No proxy is started for it.
    if (zoomFactors) return undefined;
    context ??= createContext();
    return (await context).browserContextId;
  }

  /** Ends an in-memory session whose data was cleared, unless it has other pages. The next page starts a new one. */
  async function endUnusedContext(closingPage: string): Promise<void> {
    // Holds for the default session, which never sets `context`.
    if (!context) return;
    const { browserContextId, proxy } = await context;
    const { targetInfos } = await (await connection).send("Target.getTargets", {});
    const isUsed = targetInfos.some(
      (target) => target.browserContextId === browserContextId && target.targetId !== closingPage,
    );
    if (isUsed) return;
    // Must come before the next await: a call of `openContext` in the meantime then creates a new
    // context instead of getting the id of one that is being disposed of.
    context = null;
    proxy.close();
    await (await connection).send("Target.disposeBrowserContext", { browserContextId });
  }

  async function createContext() {
    const proxy = await startSocketProxy(webRequest);
    const proxyServer = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
    const { browserContextId } = await (await connection).send("Target.createBrowserContext", {
      disposeOnDetach: true,
      proxyServer,
      proxyBypassList: PROXY_BYPASS,
    });
    return { browserContextId, proxy };
  }
}
