import { EventEmitter } from "node:events";
import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import type { PageTargets } from "../chromium/page-targets.ts";
import { createEvent } from "../create-event.ts";
import { createPermissions, type Permissions } from "./permissions.ts";
import { PROXY_BYPASS, startSocketProxy } from "./start-socket-proxy.ts";
import { createRequestHooks, type RequestHooks } from "./web-request.ts";
import { createZoom, type Zoom } from "./zoom.ts";

/** Chromium, once it has started. */
export interface ChromiumAccess {
  connection: Promise<ProtocolConnection>;
  targets: Promise<PageTargets>;
}

export interface Session extends PlatformSession {
  readonly webRequest: RequestHooks;
  readonly zoom: Zoom;
  readonly permissions: Pick<Permissions, "request" | "settle">;
  /** Chromium's name for an in-memory session; none for the default one. */
  readonly browserContextId: Promise<string | undefined>;
  /** One of its pages wants to save a file. Nobody could say where to, so it never comes. */
  tellDownload(): void;
}

export function createSession(
  { connection, targets }: ChromiumAccess,
  { isInMemory }: { isInMemory: boolean },
): Session {
  const events = new EventEmitter();
  const webRequest = createRequestHooks();
  const browserContextId = isInMemory ? createContext() : Promise.resolve(undefined);
  const permissions = createPermissions(connection, browserContextId);
  return Object.assign(events, {
    browserContextId,
    webRequest,
    protocol: {
      handle: webRequest.handleScheme,
      unhandle: (scheme: string) => webRequest.handleScheme(scheme, null),
    },
    zoom: createZoom(),
    permissions,
    addWordToSpellCheckerDictionary: () => false,
    clearStorageData: async () => {
      const contextId = await browserContextId;
      const page = await (await targets).open({ hidden: true, ...(contextId ? { browserContextId: contextId } : {}) });
      await page.session.send("Storage.clearDataForOrigin", { origin: "*", storageTypes: "all" });
      page.close();
    },
    setDevicePermissionHandler() {},
    setDisplayMediaRequestHandler: permissions.setDisplayMediaHandler,
    setPermissionCheckHandler: permissions.setCheckHandler,
    setPermissionRequestHandler: permissions.setRequestHandler,
    tellDownload: () => void events.emit("will-download", createEvent()),
  });

  async function createContext(): Promise<string> {
    const proxyServer = `http://127.0.0.1:${await startSocketProxy(webRequest)}`;
    const { browserContextId } = await (await connection).send("Target.createBrowserContext", {
      disposeOnDetach: true,
      proxyServer,
      proxyBypassList: PROXY_BYPASS,
    });
    return browserContextId;
  }
}
