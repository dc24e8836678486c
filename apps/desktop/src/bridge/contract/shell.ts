/*
 * Types the traffic between the web application and the desktop shell: window state, menus,
 * notifications, downloads, screenshots and the events that the client sends back. An event pairs
 * its channel with a reader, which turns the raw payload into the listener's arguments. Some
 * readers are given a check for each field, while `asSent` is given only a type, which can't be
 * checked at run time. Exchanges that take several steps, such as the flush before closing, have a
 * table apart from the channels that pages call directly.
 */
import { isText } from "@orvane/forgebay-core/read-value";
import { type EventReader, event, message, question, request } from "./channel.ts";
import { asSent, field, fieldOf, fields, isBoolean, isFiniteNumber, nothing } from "./event-readers.ts";

/** Channels that `desktopShell` offers to the page directly. */
export const shellChannels = {
  requestMicrophoneAccess: request<() => boolean>("desktop-shell:request-microphone-access"),
  requestCameraAccess: request<() => boolean>("desktop-shell:request-camera-access"),
  getWindowChrome: question<DesktopWindowChromeState>("desktop-shell:get-window-chrome"),
  getWindowActivityState: question<DesktopWindowActivityState>("desktop-shell:get-window-activity-state"),
  reportRendererPresentationReady: message<() => void>("desktop-shell:renderer-presentation-ready"),
  consumeMainWindowReloadDiagnostic: request<() => MainWindowReloadDiagnostic | null>(
    "desktop-shell:consume-main-window-reload-diagnostic",
  ),
  getDesktopDebugLogCategories: request<() => DesktopDebugLogCategory[] | null>(
    "desktop-shell:get-debug-log-categories",
  ),
  setDesktopDebugLogCategories: request<(categories: DesktopDebugLogCategory[]) => true>(
    "desktop-shell:set-debug-log-categories",
    1,
  ),
  setDebugMenuItems: request<(items: DebugMenuItemRequest[]) => true>("desktop-shell:set-debug-menu-items", 1),
  getTranscriptProvenanceDebugEnabled: request<() => boolean | null>(
    "desktop-shell:get-transcript-provenance-debug-enabled",
  ),
  setTranscriptProvenanceDebugEnabled: request<(enabled: boolean) => true>(
    "desktop-shell:set-transcript-provenance-debug-enabled",
    1,
  ),
  setSupportImpersonationMenuState: request<(state: Partial<SupportImpersonationMenuState> | null) => true>(
    "desktop-shell:set-support-impersonation-menu-state",
    1,
  ),
  hideWindow: request<() => boolean>("desktop-shell:hide-window"),
  downloadUrl: request<(request: DesktopDownloadRequest) => string>("desktop-shell:download-url", 1),
  showItemInFolder: request<(path: string) => void>("desktop-shell:show-item-in-folder", 1),
  captureAppScreenshot: request<() => AppScreenshot>("desktop-shell:capture-app-screenshot"),
  showTerminalContextMenu: request<(request: TerminalContextMenuRequest) => TerminalContextMenuChoice>(
    "desktop-shell:show-terminal-context-menu",
    1,
  ),
  openSettings: request<() => true>("desktop-shell:open-settings"),
  openFindBar: message<() => void>("desktop-shell:open-find-bar"),
  closeFindBar: message<() => void>("desktop-shell:close-find-bar"),
  openBillingCheckoutWindow: request<(request: { url: string; title?: string }) => true>(
    "desktop-shell:open-billing-checkout-window",
    1,
  ),
  openExternal: request<(url: string) => true>("desktop-shell:open-external", 1),
  ringTerminalBell: request<(request: { audible?: boolean; requestAppAttention?: boolean }) => true>(
    "desktop-shell:ring-terminal-bell",
    1,
  ),
  showThreadReadyNotification: request<(request: ThreadReadyNotification) => true>(
    "desktop-shell:show-thread-ready-notification",
    1,
  ),
  hideThreadReadyNotification: request<(clientThreadId: string) => true>(
    "desktop-shell:hide-thread-ready-notification",
    1,
  ),
  requestSystemResumeRecoveryReload: request<(request: SystemResumeRecoveryReload) => boolean>(
    "desktop-shell:request-system-resume-recovery-reload",
    1,
  ),
  restartApp: request<() => boolean>("desktop-shell:restart-app"),
  setAttentionCount: request<(count: number) => true>("desktop-shell:set-attention-count", 1),
  setUnreadThreadCount: request<(count: number) => true>("desktop-shell:set-unread-thread-count", 1),

  subscribeMainWindowReloadCompleted: event("desktop-shell:main-window-reload-completed", nothing),
  subscribeWindowZoomChanged: event("desktop-shell:window-zoom-changed", asSent<number>()),
  subscribeAttentionActivation: event("desktop-shell:attention-activated", nothing),
  subscribeSystemResume: event("desktop-shell:system-resumed", fields({ occurredAtMs: isFiniteNumber })),
  subscribeThreadReadyNotificationActivated: event(
    "desktop-shell:thread-ready-notification-activated",
    fields({ alias: isText, clientThreadId: isText }),
  ),
  subscribeWindowActivityChange: event(
    "desktop-shell:window-activity-changed",
    fields({ focused: isBoolean, visible: isBoolean }),
  ),
  subscribeTranscriptProvenanceDebugChange: event(
    "desktop-shell:transcript-provenance-debug-changed",
    field("enabled", isBoolean),
  ),
  subscribeDebugMenuItemToggled: event(
    "desktop-shell:debug-menu-item-toggled",
    fields({ id: isText, checked: isBoolean }),
  ),
  subscribeDesktopDebugLogCategoriesChange: event(
    "desktop-shell:debug-log-categories-changed",
    field("categories", (value): value is DesktopDebugLogCategory[] => Array.isArray(value)),
  ),
  subscribeSupportImpersonationRequested: event("desktop-shell:request-support-impersonation", nothing),
  subscribeConfigureAgentsRequested: event("desktop-shell:request-configure-agents", nothing),
  subscribeProjectSettingsRequested: event("desktop-shell:request-project-settings", nothing),
  subscribeNavigationRequested: event("desktop-shell:navigate", fields({ path: isText })),
};

/**
 * A section that is missing or isn't text becomes null, so the request to show the settings still
 * goes through. For example, `{ section: "fonts" }` keeps its section, while `{ section: 3 }` and
 * `{}` both give `{ section: null }`. The result is wrapped in an array because a reader returns
 * the listener's argument list.
 */
const readSettingsRequest: EventReader<[request: SettingsRequest], SettingsRequest> = (payload) => {
  const section = fieldOf(payload, "section");
  return [{ section: isText(section) ? section : null }];
};

/** Channels that `desktopShell` uses inside its own methods, instead of offering them to the page directly. */
export const shellExchanges = {
  getUserActivityState: request<() => UserActivityState>("desktop-shell:get-user-activity-state"),
  userActivityChanged: event("desktop-shell:user-activity-changed", fields({ active: isBoolean })),
  settingsRequested: event("desktop-shell:request-settings", readSettingsRequest),
  flushBeforeCloseRequested: event("desktop-shell:flush-before-close-request", fields({ requestId: isText })),
  completeFlushBeforeClose: message<(result: { ok: boolean; requestId: string }) => void>(
    "desktop-shell:flush-before-close-complete",
    1,
  ),
};

/** `desktopNavigationOverlay`: the status page that covers the main window during a load has this one button. */
export const navigationOverlayChannels = {
  retryNow: request<() => boolean>("desktop-shell:retry-main-window-load"),
};

/** Whether a terminal has the page's focus, so that a native key press can paste an image into it. */
export const terminalFocusChannels = {
  reportTerminalFocus: message<(focused: boolean) => void>("desktop-shell:terminal-image-paste-focus", 1),
};

export interface SettingsRequest {
  /** The part of the settings to show, when the request names one. */
  section: string | null;
}

/**
 * Has the shape of the `userActivityChanged` payload, so the first answer and later changes can be
 * handled alike.
 */
export interface UserActivityState {
  active: boolean;
}

/**
 * The event for a completed reload has no payload, so a page has to request these details. The
 * request may also answer null, when there is nothing to report.
 */
export interface MainWindowReloadDiagnostic {
  completedAtMs: number;
  delayedStatusShown: boolean;
  durationMs: number;
  probeCount: number;
  /**
   * "not_checked" keeps a reload without a reachability check apart from one whose check failed.
   */
  reachability: "not_checked" | "reachable" | "unreachable";
}

/** The window's properties that the web application needs to lay out a title bar of its own. */
export interface DesktopWindowChromeState {
  isDevApp: boolean;
  platform: NodeJS.Platform;
  titleBarStyle: "default" | "hiddenInset";
  /** The room that the window's buttons need, in window points: the page divides it by its zoom factor. */
  leadingInsetWidth: number;
  /**
   * With a `leadingInsetWidth` of 80 and a factor of 1.25, the page leaves 80 / 1.25 = 64 of its
   * own pixels free. The factor can change later, which `subscribeWindowZoomChanged` reports, so
   * the division has to be repeated then.
   */
  zoomFactor: number;
}

/**
 * The flags are separate because a window can be visible without having the focus.
 * `subscribeWindowActivityChange` delivers the same pair after a change.
 */
export interface DesktopWindowActivityState {
  focused: boolean;
  visible: boolean;
}

/**
 * The category type is derived from this list, so a category is added or renamed here and the type
 * follows.
 */
export const DESKTOP_DEBUG_LOG_CATEGORIES = ["workbench", "composer", "daemon", "disconnects", "user-actions"] as const;
export type DesktopDebugLogCategory = (typeof DESKTOP_DEBUG_LOG_CATEGORIES)[number];

/** A switch that the page asks the application menu to show. */
export interface DesktopDebugMenuItem {
  /**
   * The toggle event returns only this and `checked`, so it must be unique among the items for the
   * page to know which switch was used.
   */
  id: string;
  label: string;
  type: "checkbox";
  checked: boolean;
  enabled: boolean;
  group: "diagnostics" | "toolWindows";
}

/**
 * The first part keeps four fields required, and the second leaves `enabled` and `group` optional.
 * Whoever builds the menu must choose values for these two when the page omits them.
 */
export type DebugMenuItemRequest = Pick<DesktopDebugMenuItem, "id" | "label" | "type" | "checked"> &
  Partial<DesktopDebugMenuItem>;

/**
 * The channel takes any subset of these fields, or null, so its handler can't count on a field
 * being there.
 */
export interface SupportImpersonationMenuState {
  canImpersonate: boolean;
  isActive: boolean;
  targetEmail: string | null;
}

export interface DesktopDownloadRequest {
  fileName: string;
  url: string;
}

export interface AppScreenshot {
  contentType: "image/png";
  /**
   * A plain array of numbers, which the page must wrap, for instance with `Uint8Array.from`,
   * before it can use the image as binary data.
   */
  data: number[];
  filename: string;
}

export interface TerminalContextMenuRequest {
  selection: string;
  /**
   * Null when nothing prevents pasting.
   */
  pasteUnavailableReason: string | null;
  x: number;
  y: number;
  supportsImagePaste?: boolean;
}

/**
 * The two paste actions bring the content to insert with them, so the page needn't read the
 * clipboard; the others consist of the action alone. "dismissed" gives the request an answer when
 * the menu closes without a choice.
 */
export type TerminalContextMenuChoice =
  | { action: "clear" | "copy" | "dismissed" | "select_all" }
  | { action: "paste"; text: string }
  | { action: "paste_image"; base64: string };

/**
 * `clientThreadId` links the steps: hiding a notification takes it alone, and the activation event
 * returns it with `alias`. Title and body don't come back, so the page must find the thread by
 * these two.
 */
export interface ThreadReadyNotification {
  alias: string;
  body: string;
  clientThreadId: string;
  title: string;
}

/** Why the page thinks that it can't recover from the computer's sleep by itself. */
export interface SystemResumeRecoveryReload {
  /**
   * The channel answers with a boolean, not with the constant true of the setters, so the page
   * can't take the reload for granted.
   */
  daemonStatus: string;
  failureCode: string | null;
  foregroundAtMs: number;
  requestedAtMs: number;
  /**
   * `subscribeSystemResume` gives the page an `occurredAtMs`, the time of the resume that this
   * request is about.
   */
  resumeOccurredAtMs: number;
  runningDisconnectedAtMs: number;
  runtimeInstanceId: string;
  selectedThreadKey: string;
}
