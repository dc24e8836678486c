/*
 * Answers the calls by which pages use the window, tray, notifications, links and other desktop
 * features. Many values from a page pass through a normalizer first, which throws on invalid input
 * before a component is touched. Three groups of channels are served: the shell itself, the
 * exchanges about activity and closing, and the navigation overlay. `alsoFor` opens some channels
 * to more senders, and several of those handlers therefore check the sender themselves.
 */
import type { IpcInvokeEvent } from "../../platform/web-contents.ts";
import { describeBlockedDesktopUrl } from "../../security/desktop-security.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { boolean } from "../checks.ts";
import { navigationOverlayChannels, shellChannels, shellExchanges } from "../contract/shell.ts";
import { done } from "../done.ts";
import { LOG_TAG } from "../log-tag.ts";
import { anyone } from "../serve-channels.ts";
import {
  normalizeDesktopAttentionCount,
  normalizeDesktopClientThreadId,
  normalizeDesktopDebugLogCategories,
  normalizeDesktopDebugMenuItems,
  normalizeDesktopDownloadRequest,
  normalizeDesktopSupportImpersonationMenuState,
  normalizeDesktopThreadReadyNotificationRequest,
  normalizeDownloadedFilePath,
  normalizeSystemResumeRecoveryReloadRequest,
} from "./shell-requests.ts";

/**
 * The tables name functions declared further down, which works because function declarations are
 * hoisted.
 */
export function serveShell({ components, platform, senders, serve, systemPlatform }: BridgeContext): void {
  const { applicationMenu, debugOptions, lifecycle, mainWindowServices, notifications, tray, windows } = components;
  const { externalOpener, launchUrls, terminalContextMenu } = components;
  const { app, BrowserWindow, shell, systemPreferences } = platform;
  // Null when the page belongs to no window, so users of the result must cope with that.
  const windowOf = ({ sender }: IpcInvokeEvent) => BrowserWindow.fromWebContents(sender);

  serve(
    shellChannels,
    {
      requestMicrophoneAccess: (event) => requestMediaAccess(event, "microphone"),
      requestCameraAccess: (event) => requestMediaAccess(event, "camera"),
      getWindowChrome: ({ sender }) =>
        windows.buildDesktopWindowChromeState(systemPlatform, {
          isDevApp: !app.isPackaged,
          zoomFactor: sender.zoomFactor,
        }),
      getWindowActivityState: (event) => windows.buildDesktopWindowActivityState(windowOf(event)),
      reportRendererPresentationReady,
      // The channel is open to anyone, so the check is here: another page gets null and leaves the
      // diagnostic alone.
      consumeMainWindowReloadDiagnostic: (event) =>
        senders.isMainWindowPage(event) ? windows.consumeMainWindowReloadDiagnostic() : null,
      getDesktopDebugLogCategories: () => debugOptions.getDesktopDebugLogCategories(),
      // The normalizer runs before the component, so one unknown category rejects the whole list
      // and nothing is applied. Repeats are dropped after trimming: `daemon`, ` composer `,
      // `daemon` becomes `daemon`, `composer`.
      setDesktopDebugLogCategories: (categories) =>
        done(debugOptions.applyDesktopDebugLogCategories(normalizeDesktopDebugLogCategories(categories))),
      setDebugMenuItems: (items) => done(debugOptions.setRendererDebugMenuItems(normalizeDesktopDebugMenuItems(items))),
      getTranscriptProvenanceDebugEnabled: () => debugOptions.getTranscriptProvenanceDebugEnabled(),
      setTranscriptProvenanceDebugEnabled: (enabled) =>
        done(
          debugOptions.applyTranscriptProvenanceDebugEnabled(
            boolean(enabled, "Invalid transcript provenance debug toggle."),
          ),
        ),
      setSupportImpersonationMenuState: (state) =>
        done(applicationMenu.updateSupportImpersonationMenuState(normalizeDesktopSupportImpersonationMenuState(state))),
      hideWindow: (event) => windows.hideDesktopWindow(windowOf(event)),
      downloadUrl: (request) =>
        mainWindowServices.downloadValidatedWorkspaceUrlToDesktop(normalizeDesktopDownloadRequest(request)),
      showItemInFolder: (path) => shell.showItemInFolder(normalizeDownloadedFilePath(path)),
      captureAppScreenshot: () => mainWindowServices.captureMainWindowScreenshot(),
      // Handlers take the request first and the event second; the component wants them the other
      // way round.
      showTerminalContextMenu: (request, event) => terminalContextMenu.showDesktopTerminalContextMenu(event, request),
      openSettings: () => done(mainWindowServices.ensureSettingsWindow()),
      openFindBar: ({ sender }) => windows.setMainWindowFindBarOpen(sender, true),
      closeFindBar: ({ sender }) => windows.setMainWindowFindBarOpen(sender, false),
      openBillingCheckoutWindow: (request) => done(windows.openBillingCheckoutWindow(request)),
      openExternal,
      ringTerminalBell: (request) => {
        // `Object` turns null and undefined into an empty object, so a call without a request does
        // nothing instead of throwing.
        const { audible, requestAppAttention } = Object(request);
        // A strict comparison: a truthy value such as 1 doesn't beep.
        if (audible === true) shell.beep();
        if (requestAppAttention === true) windows.requestDesktopTerminalBellAttention();
        return true;
      },
      showThreadReadyNotification: (request) =>
        done(notifications.showThreadReadyNotification(normalizeDesktopThreadReadyNotificationRequest(request))),
      hideThreadReadyNotification: (clientThreadId) =>
        done(notifications.hideThreadReadyNotification(normalizeDesktopClientThreadId(clientThreadId))),
      requestSystemResumeRecoveryReload,
      restartApp: () => lifecycle.requestAppRestart({ source: "desktop-shell" }),
      // Counts become whole and don't go below zero, so 2.7 is set as 2 and -5 as 0, while a count
      // sent as text throws. The unread count below follows the same rule.
      setAttentionCount: (count) => done(tray.setAttentionCount(normalizeDesktopAttentionCount(count))),
      setUnreadThreadCount: (count) =>
        done(components.unreadBadge.setDesktopUnreadThreadCount(normalizeDesktopAttentionCount(count))),
    },
    {
      alsoFor: {
        requestMicrophoneAccess: anyone,
        requestCameraAccess: anyone,
        reportRendererPresentationReady: anyone,
        consumeMainWindowReloadDiagnostic: anyone,
        openFindBar: anyone,
        closeFindBar: anyone,
        showTerminalContextMenu: anyone,
        requestSystemResumeRecoveryReload: anyone,
      },
    },
  );

  serve(
    shellExchanges,
    {
      getUserActivityState: () => components.userActivity.getUserActivityState(),
      completeFlushBeforeClose: (result, { sender }) => {
        const { ok, requestId } = Object(result);
        // Anything but an exact true counts as a failed flush. The sender goes along with
        // `requestId` so that the answer can be matched to the page that was asked.
        windows.completeMainWindowBeforeCloseFlush({ ok: ok === true, requestId, sender });
      },
    },
    // `completeMainWindowBeforeCloseFlush` checks that the answer comes from the page that was asked.
    { alsoFor: { completeFlushBeforeClose: anyone } },
  );

  serve(
    navigationOverlayChannels,
    { retryNow: ({ sender }) => windows.retryMainWindowLoadFromNavigationOverlay(sender) },
    { alsoFor: { retryNow: anyone } },
  );

  // Refuses pages outside the web application first, since these channels are open to anyone.
  // Outside macOS the answer is then true without asking the system; on macOS it is the system's
  // own answer, so a refusal gives false.
  async function requestMediaAccess(event: IpcInvokeEvent, mediaType: "camera" | "microphone"): Promise<boolean> {
    if (!senders.isWebApplication(event)) return false;
    return systemPlatform !== "darwin" || (await systemPreferences.askForMediaAccess(mediaType));
  }

  function reportRendererPresentationReady(event: IpcInvokeEvent): void {
    const url = event.senderFrame?.url ?? "";
    // The order matters: `&&` stops at the first failure, so the window component hears only
    // reports from the main frame of the main window's page, and may still refuse those.
    const accepted =
      senders.isMainWindowPage(event) &&
      senders.isMainFrame(event) &&
      windows.reportMainWindowRendererPresentationReady(url);
    console.info(LOG_TAG, "renderer presentation readiness reported", {
      accepted,
      status: accepted ? "accepted" : "rejected",
      url: describeBlockedDesktopUrl(url),
    });
  }

  function requestSystemResumeRecoveryReload(value: unknown, event: IpcInvokeEvent): boolean {
    // Throws on a malformed request before anything is logged or reloaded.
    const request = normalizeSystemResumeRecoveryReloadRequest(value);
    const window = senders.isMainWindowPage(event) ? windowOf(event) : null;
    // Logs the normalized request, so fields unknown to the normalizer stay out. The line comes
    // before the reload and is also written when the request is refused.
    console.info(LOG_TAG, "system resume recovery reload requested", { ...request, accepted: window !== null });
    if (window) windows.reloadWindow(window, { ignoreCache: false, source: "system-resume-recovery" });
    return window !== null;
  }

  // The hand-off gets the first try; if it takes the link, the external opener isn't called. Being
  // async, the function turns an error thrown by the opener into a rejected promise.
  async function openExternal(url: unknown): Promise<true> {
    if (launchUrls.openDesktopMcpHandoff(url)) return true;
    return done(externalOpener.openValidatedExternalUrlOrThrow(url as string, "desktop-shell"));
  }
}
