import type { PlatformFrame } from "../../../../../apps/desktop/src/platform/frames.ts";
import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { PlatformWebContents } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import type { Protocol } from "../chromium/protocol.ts";
import type { PermissionRequest } from "../page-functions/guard-permissions.ts";

type CheckHandler = NonNullable<Parameters<PlatformSession["setPermissionCheckHandler"]>[0]>;
type RequestHandler = NonNullable<Parameters<PlatformSession["setPermissionRequestHandler"]>[0]>;
type DisplayMediaHandler = NonNullable<Parameters<PlatformSession["setDisplayMediaRequestHandler"]>[0]>;

export interface Permissions {
  setCheckHandler(handler: CheckHandler | null): void;
  setRequestHandler(handler: RequestHandler | null): void;
  setDisplayMediaHandler(handler: DisplayMediaHandler | null): void;
  /** Asks the client which permissions the address's site gets. Call it before a page loads a document from there. */
  settle(contents: PlatformWebContents, url: string): void;
  /** Asks the client for a permission that a page requests while it runs. */
  request(contents: PlatformWebContents, request: PermissionRequest, frame: PlatformFrame | null): Promise<boolean>;
}

/** Electron's names of the permissions that a page can ask for, with Chromium's names. */
const PERMISSIONS: [permission: string, type: Protocol.Browser.PermissionType, mediaType?: string][] = [
  ["media", "audioCapture", "audio"],
  ["media", "videoCapture", "video"],
  ["clipboard-read", "clipboardReadWrite"],
  ["clipboard-sanitized-write", "clipboardSanitizedWrite"],
  ["display-capture", "displayCapture"],
  ["geolocation", "geolocation"],
  ["idle-detection", "idleDetection"],
  ["midi", "midi"],
  ["midiSysex", "midiSysex"],
  ["notifications", "notifications"],
  ["pointerLock", "pointerLock"],
  ["screen-wake-lock", "wakeLockScreen"],
  ["storage-access", "storageAccess"],
  ["window-management", "windowManagement"],
];

/**
 * Chromium tells nobody when a page asks for a permission, and without a screen it refuses. So the client's check
 * handler is asked beforehand, for each site. Chromium keeps the answers until the client grants more on a request.
 */
export function createPermissions(
  connection: Promise<ProtocolConnection>,
  openContext: () => Promise<string | undefined>,
): Permissions {
  const grantedTypes = new Map<string, Protocol.Browser.PermissionType[]>();
  let mayUse: CheckHandler | null = null;
  let onRequest: RequestHandler | null = null;
  let onDisplayMedia: DisplayMediaHandler | null = null;
  return {
    setCheckHandler: (handler) => {
      mayUse = handler;
    },
    setRequestHandler: (handler) => {
      onRequest = handler;
    },
    setDisplayMediaHandler: (handler) => {
      onDisplayMedia = handler;
    },
    request: (contents, { permission, mediaTypes = [] }, frame) =>
      new Promise((resolve) => {
        const requestingUrl = frame?.url ?? "";
        const securityOrigin = `${URL.parse(requestingUrl)?.origin}/`;
        if (permission === "display-capture") {
          const videoRequested = mediaTypes.includes("video");
          const audioRequested = mediaTypes.includes("audio");
          // Ignores the client's answer: there is no screen to capture.
          onDisplayMedia?.({ frame, securityOrigin, videoRequested, audioRequested, userGesture: true }, () => {});
          return resolve(false);
        }
        const details = { isMainFrame: frame?.parent === null, requestingUrl };
        const media = permission === "media" ? { mediaTypes, securityOrigin } : {};
        const answer = async (isGranted: boolean) => {
          if (isGranted) await grantMore(requestingUrl, permission);
          resolve(isGranted);
        };
        if (onRequest) onRequest(contents, permission, answer, { ...details, ...media });
        else resolve(true);
      }),
    settle(contents, url) {
      const { origin, protocol } = new URL(url);
      if (!mayUse || !protocol.startsWith("http")) return;
      const granted = PERMISSIONS.filter(([permission, , mediaType]) => {
        const details = { isMainFrame: true, requestingUrl: url, ...(mediaType && { mediaType }) };
        return mayUse?.(contents, permission, `${origin}/`, details);
      });
      void grant(
        origin,
        granted.map(([, type]) => type),
      );
    },
  };

  async function grantMore(url: string, permission: string): Promise<void> {
    const { origin } = new URL(url);
    const types = PERMISSIONS.filter(([name]) => name === permission).map(([, type]) => type);
    const granted = grantedTypes.get(origin);
    if (granted && !types.every((type) => granted.includes(type))) await grant(origin, [...granted, ...types]);
  }

  /** Grants exactly these permissions: from then on, Chromium refuses the origin all others. */
  async function grant(origin: string, permissions: Protocol.Browser.PermissionType[]): Promise<void> {
    grantedTypes.set(origin, permissions);
    const contextId = await openContext();
    const context = contextId ? { browserContextId: contextId } : {};
    // Ignores failures: Chromium may have ended.
    await (await connection).send("Browser.grantPermissions", { origin, permissions, ...context }).catch(() => {});
  }
}
