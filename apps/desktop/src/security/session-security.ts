/*
 * Connects the permission rules to a session's handlers and to the events of single pages. For
 * each question it works out who is asking and from which URL, and leaves the decision to
 * `shouldAllowPermissionRequest`; screen capture and webviews are refused outright. URLs pass
 * through `describeBlockedDesktopUrl` before they are logged.
 */
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { AskingPage, PermissionDetails, PlatformSession } from "../platform/session.ts";
import type { ContextMenuParams, PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import { describeBlockedDesktopUrl } from "./app-urls.ts";
import { LOG_TAG } from "./log-tag.ts";
import { shouldAllowPermissionRequest } from "./permission-policy.ts";

export interface SessionSecurityDeps {
  /** Called for every decision, since the main window may be closed and created again. */
  getMainWindow(): Pick<PlatformWindow, "isDestroyed" | "webContents"> | null;
  runtimeProfile: DesktopRuntimeProfile;
  showDesktopContextMenu(contents: PlatformWebContents, params: ContextMenuParams): void;
}

export interface SessionSecurity {
  /** Guards what the pages of a session may ask for; install it on every session. */
  configureDesktopSessionSecurity(session: PlatformSession): void;
  /** Guards a page; call it for every page that the app creates. */
  guardNewDesktopPage(contents: PlatformWebContents): void;
}

export function createSessionSecurity(deps: SessionSecurityDeps): SessionSecurity {
  const { runtimeProfile, showDesktopContextMenu } = deps;
  return { configureDesktopSessionSecurity, guardNewDesktopPage };

  function configureDesktopSessionSecurity(session: PlatformSession): void {
    // Answers by return value, and refusals aren't logged here. A missing origin becomes the empty
    // text, which is no app URL, so only the permissions of every page remain.
    session.setPermissionCheckHandler((contents, permission, requestingOrigin, details) => {
      const requestingUrl = typeof requestingOrigin === "string" ? requestingOrigin : "";
      const isMainAppContents = isMainPage(contents);
      return shouldAllowPermissionRequest({ details, isMainAppContents, permission, requestingUrl, runtimeProfile });
    });

    session.setPermissionRequestHandler((contents, permission, callback, details) => {
      // Requests carry their address in the details, not in an argument of its own as checks do.
      const requestingUrl = resolvePermissionRequestingUrl(details);
      const isMainAppContents = isMainPage(contents);
      const question = { details, isMainAppContents, permission, requestingUrl, runtimeProfile };
      const granted = shouldAllowPermissionRequest(question);
      if (!granted) {
        console.warn(LOG_TAG, "denied permission request", {
          mediaTypes: details?.mediaTypes ?? [],
          permission,
          requestingUrl: describeBlockedDesktopUrl(requestingUrl),
        });
      }
      // Reached for both outcomes, since a request without an answer would stay pending.
      callback(granted);
    });

    // Refuses every capture, whoever asks; the request is read only for the log.
    session.setDisplayMediaRequestHandler(
      (request, callback) => {
        console.warn(LOG_TAG, "denied display media request", {
          securityOrigin: describeBlockedDesktopUrl(request.securityOrigin),
          videoRequested: request.videoRequested === true,
          audioRequested: request.audioRequested === true,
          userGesture: request.userGesture === true,
        });
        // Null refuses; an answer without sources makes the platform throw.
        callback(null);
      },
      { useSystemPicker: false },
    );
  }

  function guardNewDesktopPage(contents: PlatformWebContents): void {
    // Cancelling the event is what stops the guest page from being attached.
    contents.on("will-attach-webview", (event, _preferences, params) => {
      event.preventDefault();
      console.warn(LOG_TAG, "blocked webview attach", { src: describeBlockedDesktopUrl(params?.src) });
    });
    contents.on("context-menu", (_event, params) => showDesktopContextMenu(contents, params));
  }

  // Compares the object and not the URL, so another page showing the same address doesn't count.
  // With no window, `mainWindow?.isDestroyed()` is undefined, not false, and the answer is false.
  // The destroyed test comes before `webContents` is read.
  function isMainPage(contents: AskingPage | null): boolean {
    const mainWindow = deps.getMainWindow();
    return contents !== null && mainWindow?.isDestroyed() === false && contents === mainWindow.webContents;
  }
}

/**
 * The first member that is a string wins, even an empty one: an empty `requestingUrl` with a
 * filled `securityOrigin` gives the empty text. If none is a string, the result is empty too, and
 * camera and microphone are refused.
 */
export function resolvePermissionRequestingUrl(details: Partial<PermissionDetails> | null | undefined): string {
  const urls = [details?.requestingUrl, details?.securityOrigin, details?.externalURL];
  return urls.find((url) => typeof url === "string") ?? "";
}
