import type { PlatformEvent } from "../platform/events.ts";
import type { AskingPage, PlatformSession } from "../platform/session.ts";
import type { KeyInput, PlatformWebContents } from "../platform/web-contents.ts";
import { DESKTOP_EMBEDDED_IDE_AUTH_HEADER } from "./gateway/is-authorized-desktop-embedded-ide-request.ts";

/** How long after the keys for "Paste" the page may ask for what is on the clipboard. */
const PASTE_MS = 1_000;

const EVERYWHERE = { urls: ["http", "https", "ws", "wss"].map((scheme) => `${scheme}://*/*`) };

export interface IdeSessionRules {
  capability: string;
  log(event: string, details: object): void;
  /** The page wanted to save a file on this computer. */
  onDownload(): void;
  /** Of the gateway. */
  origin: string;
  page: PlatformWebContents;
}

/**
 * Gives an IDE's requests their capability, and its page no right but to write to the clipboard, and to read it when the
 * person pastes: an IDE's terminal gets the text in no other way. Returns what takes the capability away. The rules stay: a
 * session without any would grant everything to what is left of the page.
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
    // Chromium takes a request's headers along to wherever the machine redirects it.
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

/** Null for what is no address. */
export function originOf(url: string | undefined): string | null {
  return (url && URL.parse(url)?.origin) || null;
}
