import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import { createRequestHooks, type RequestHooks } from "./web-request.ts";

export interface Session extends PlatformSession {
  readonly webRequest: RequestHooks;
  /** Chromium's name for an in-memory session; none for the default one. */
  readonly browserContextId: Promise<string | undefined>;
}

export function createSession(browserContextId: Promise<string | undefined>): Session {
  return {
    browserContextId,
    webRequest: createRequestHooks(),
    addWordToSpellCheckerDictionary: () => false,
    clearStorageData: async () => {},
    setDisplayMediaRequestHandler: () => {},
    setPermissionCheckHandler: () => {},
    setPermissionRequestHandler: () => {},
  };
}
