import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import type { PageTargets } from "../chromium/page-targets.ts";
import { createPermissions, type Permissions } from "./permissions.ts";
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
}

export function createSession(
  { connection, targets }: ChromiumAccess,
  browserContextId: Promise<string | undefined>,
): Session {
  const permissions = createPermissions(connection, browserContextId);
  const webRequest = createRequestHooks();
  return {
    browserContextId,
    webRequest,
    protocol: {
      handle: webRequest.handleScheme,
      unhandle: (scheme) => webRequest.handleScheme(scheme, null),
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
    setDisplayMediaRequestHandler: permissions.setDisplayMediaHandler,
    setPermissionCheckHandler: permissions.setCheckHandler,
    setPermissionRequestHandler: permissions.setRequestHandler,
  };
}
