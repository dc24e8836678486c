import type { PlatformEvent } from "../platform/events.ts";
import type { AskingPage, PlatformSession } from "../platform/session.ts";
import type { KeyInput, PlatformWebContents } from "../platform/web-contents.ts";
import { DESKTOP_EMBEDDED_IDE_AUTH_HEADER } from "./gateway/is-authorized-desktop-embedded-ide-request.ts";

/** How long the page may read the clipboard after the shortcut for "Paste". */
const PASTE_MS = 1_000;

const EVERYWHERE = { urls: ["http", "https", "ws", "wss"].map((scheme) => `${scheme}://*/*`) };

export interface IdeSessionRules {
  capability: string;
  log(event: string, details: object): void;
  /** Called when the page tries to save a file on this computer. */
  onDownload(): void;
  /** The gateway's origin. */
  origin: string;
  page: PlatformWebContents;
}

/**
 * Adds the capability to an IDE's requests, and restricts its page's permissions. The page may only write to the
 * clipboard, and read it just after a shortcut for "Paste": an IDE's terminal can't paste without that. Returns a
 * function that stops adding the capability. The permission rules stay: without them, the session would grant
 * everything to the page while it closes.
 */
export function guardIdeSession(
  session: PlatformSession,
  { capability, log, onDownload, origin, page }: IdeSessionRules,
) {
  const socketOrigin = origin.replace(/^http:/, "ws:");
  let pastedAt = Number.NEGATIVE_INFINITY;
  const isOpen = (permission: string) =>
    permission === "clipboard-sanitized-write" ||
    (permission === "clipboard-read" && performance.now() - pastedAt < PASTE_MS);
  const mayUse = (contents: AskingPage | null, permission: string, asking: string | undefined) =>
    contents === page && originOf(asking) === origin && isOpen(permission);

  page.on("before-input-event", (_event, input) => {
    if (isPaste(input)) pastedAt = performance.now();
  });
  session.on("will-download", refuseDownload);
  session.webRequest.onBeforeSendHeaders(EVERYWHERE, ({ requestHeaders, url }, callback) => {
    // Removes the capability first: Chromium keeps a request's headers when the machine redirects it elsewhere.
    const { [DESKTOP_EMBEDDED_IDE_AUTH_HEADER]: _, ...headers } = requestHeaders;
    const isForGateway = [origin, socketOrigin].includes(originOf(url) ?? "");
    callback({
      requestHeaders: isForGateway ? { ...headers, [DESKTOP_EMBEDDED_IDE_AUTH_HEADER]: capability } : headers,
    });
  });
  session.setPermissionCheckHandler(mayUse);
  session.setPermissionRequestHandler((contents, permission, callback, { requestingUrl, securityOrigin }) => {
    const isGranted = mayUse(contents, permission, originOf(requestingUrl) ? requestingUrl : securityOrigin);
    if (!isGranted) log("permission", { permission, status: "blocked" });
    callback(isGranted);
  });
  session.setDevicePermissionHandler(() => false);
  session.setDisplayMediaRequestHandler((_request, callback) => callback(null), { useSystemPicker: false });

  return () => {
    session.removeListener("will-download", refuseDownload);
    session.webRequest.onBeforeSendHeaders(EVERYWHERE, null);
  };

  function refuseDownload(event: PlatformEvent): void {
    event.preventDefault();
    log("download", { status: "blocked" });
    onDownload();
  }
}

function isPaste({ control, key, meta, shift, type }: KeyInput): boolean {
  return type === "keyDown" && ((key.toLowerCase() === "v" && (control || meta)) || (key === "Insert" && shift));
}

/** Null for an invalid URL. */
export function originOf(url: string | undefined): string | null {
  return (url && URL.parse(url)?.origin) || null;
}
