import type { PlatformSession } from "../../../../../apps/desktop/src/platform/session.ts";
import type { PlatformWebContents } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { ProtocolConnection } from "../chromium/connection.ts";
import type { Protocol } from "../chromium/protocol.ts";

type CheckHandler = NonNullable<Parameters<PlatformSession["setPermissionCheckHandler"]>[0]>;

export interface Permissions {
  setCheckHandler(handler: CheckHandler | null): void;
  /** To call before a page gets a document from this address. */
  settle(contents: PlatformWebContents, url: string): void;
}

/** Electron's names of what a page can ask for, with Chromium's. */
const PERMISSIONS: [permission: string, descriptor: Protocol.Browser.PermissionDescriptor, mediaType?: string][] = [
  ["media", { name: "microphone" }, "audio"],
  ["media", { name: "camera" }, "video"],
  ["clipboard-read", { name: "clipboard-read" }],
  ["clipboard-sanitized-write", { name: "clipboard-write" }],
  ["display-capture", { name: "display-capture" }],
  ["geolocation", { name: "geolocation" }],
  ["idle-detection", { name: "idle-detection" }],
  ["midi", { name: "midi" }],
  ["midiSysex", { name: "midi", sysex: true }],
  ["notifications", { name: "notifications" }],
  ["screen-wake-lock", { name: "screen-wake-lock" }],
  ["storage-access", { name: "storage-access" }],
  ["window-management", { name: "window-management" }],
];

/**
 * Chromium tells nobody when a page asks for a permission, and without a screen it refuses. So the client's check
 * handler is asked beforehand, for each site, and Chromium keeps its answers.
 */
export function createPermissions(
  connection: Promise<ProtocolConnection>,
  browserContextId: Promise<string | undefined>,
): Permissions {
  let mayUse: CheckHandler | null = null;
  return {
    setCheckHandler: (handler) => {
      mayUse = handler;
    },
    settle(contents, url) {
      const { origin, protocol } = new URL(url);
      if (!mayUse || !protocol.startsWith("http")) return;
      for (const [permission, descriptor, mediaType] of PERMISSIONS) {
        const details = { isMainFrame: true, requestingUrl: url, ...(mediaType && { mediaType }) };
        const isGranted = mayUse(contents, permission, `${origin}/`, details);
        void set({ origin, permission: descriptor, setting: isGranted ? "granted" : "denied" });
      }
    },
  };

  async function set(answer: Protocol.Browser.setPermissionParameters): Promise<void> {
    const contextId = await browserContextId;
    const context = contextId ? { browserContextId: contextId } : {};
    // Chromium may have ended.
    await (await connection).send("Browser.setPermission", { ...answer, ...context }).catch(() => {});
  }
}
