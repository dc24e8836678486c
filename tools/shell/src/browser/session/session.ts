import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import { createPermissions, type Permissions } from "./permissions.ts";
import { createRequestHooks, type RequestHooks } from "./web-request.ts";
import { createZoom, type Zoom } from "./zoom.ts";

export interface Session extends PlatformSession {
  readonly webRequest: RequestHooks;
  readonly zoom: Zoom;
  readonly permissions: Pick<Permissions, "settle">;
  /** Chromium's name for an in-memory session; none for the default one. */
  readonly browserContextId: Promise<string | undefined>;
}

export function createSession(
  connection: Promise<ProtocolConnection>,
  browserContextId: Promise<string | undefined>,
): Session {
  const permissions = createPermissions(connection, browserContextId);
  return {
    browserContextId,
    webRequest: createRequestHooks(),
    zoom: createZoom(),
    permissions,
    addWordToSpellCheckerDictionary: () => false,
    clearStorageData: async () => {},
    setDisplayMediaRequestHandler: () => {},
    setPermissionCheckHandler: permissions.setCheckHandler,
    setPermissionRequestHandler: () => {},
  };
}
