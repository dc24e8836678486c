/*
 * Types for Electron's sessions, which hold the storage, permissions and request handling of the
 * pages in them. Handlers are set per session, so a page in a partition of its own isn't covered
 * by those of the default session.
 */
import type { Listen, PlatformEvent } from "./events.ts";
import type { PlatformFrame } from "./frames.ts";

/** Identifies the page that asks; only to be compared with other pages. */
export type AskingPage = object;

export interface PermissionDetails {
  readonly isMainFrame: boolean;
  readonly requestingUrl?: string;
  readonly securityOrigin?: string;
  readonly externalURL?: string;
  /** Only in permission checks. */
  readonly mediaType?: string;
  /** Only in permission requests. */
  readonly mediaTypes?: readonly string[];
}

export interface DisplayMediaRequest {
  /**
   * Null when the frame has gone or navigated away by the time it is read.
   */
  readonly frame: PlatformFrame | null;
  readonly securityOrigin: string;
  readonly videoRequested: boolean;
  readonly audioRequested: boolean;
  readonly userGesture: boolean;
}

export interface PlatformSessions {
  readonly defaultSession: PlatformSession;
  /**
   * A name that starts with `persist:` is kept on disk; others live in memory until the app ends.
   * The same name gives the same session, and `options` has no effect once that exists.
   */
  fromPartition(partition: string, options?: { cache: boolean }): PlatformSession;
}

/** Registers functions that answer a scheme's requests in place of the network. */
export interface PlatformProtocol {
  handle(scheme: string, handler: (request: Request) => Response | Promise<Response>): void;
  unhandle(scheme: string): void;
}

export interface SessionEvents {
  /** A security key has passkeys of several accounts for a site. The page waits until `callback` names one, or none. */
  "select-webauthn-account": [
    event: PlatformEvent,
    details: { accounts: { credentialId: string; displayName?: string; name?: string }[] },
    callback: (credentialId?: string | null) => void,
  ];
  /** If prevented, the file isn't downloaded. */
  "will-download": [event: PlatformEvent];
}

export interface PlatformSession {
  readonly protocol: PlatformProtocol;
  readonly webRequest: PlatformWebRequest;
  on: Listen<SessionEvents>;
  removeListener: Listen<SessionEvents>;
  addWordToSpellCheckerDictionary(word: string): boolean;
  clearStorageData(): Promise<void>;
  setDevicePermissionHandler(handler: (() => boolean) | null): void;
  /**
   * Calling `callback` with streams grants the capture. Null as the handler removes it.
   */
  setDisplayMediaRequestHandler(
    handler: ((request: DisplayMediaRequest, callback: (streams: object | null) => void) => void) | null,
    options?: { useSystemPicker: boolean },
  ): void;
  /**
   * Answers at once, with a boolean, whether a page has a permission. It works beside the request
   * handler below, and many web APIs consult both, so the two should agree.
   */
  setPermissionCheckHandler(
    handler:
      | ((
          contents: AskingPage | null,
          permission: string,
          requestingOrigin: string,
          details: PermissionDetails,
        ) => boolean)
      | null,
  ): void;
  /**
   * Can answer later, for instance after asking the person, but the page's request stays pending
   * until `callback` is called.
   */
  setPermissionRequestHandler(
    handler:
      | ((
          contents: AskingPage,
          permission: string,
          callback: (granted: boolean) => void,
          details: PermissionDetails,
        ) => void)
      | null,
  ): void;
}

export interface PlatformWebRequest {
  /**
   * Electron keeps one listener for each of these events: a second call replaces the first, and
   * null removes it. Each request waits for `callback`.
   */
  onBeforeRequest(
    filter: { urls: string[] },
    listener:
      | ((details: { url: string; method: string }, callback: (response: { cancel?: boolean }) => void) => void)
      | null,
  ): void;
  onBeforeSendHeaders(
    filter: { urls: string[] },
    listener:
      | ((
          details: { url: string; method: string; requestHeaders: Record<string, string> },
          callback: (response: { cancel?: boolean; requestHeaders?: Record<string, string> }) => void,
        ) => void)
      | null,
  ): void;
}
