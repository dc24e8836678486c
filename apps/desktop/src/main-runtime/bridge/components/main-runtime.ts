/*
 * Stands in for debug options, notifications, user activity, the unread badge, quitting, settings,
 * updates and crash reports. Some operations answer null, false or undefined so that callers can
 * carry on, and the others throw their message at once. Supplied operations are laid over these
 * one at a time, so a client may save settings, for example, without offering preview assets.
 */
import type { SettingsPreviewAssets } from "../../../settings/preview-assets.ts";
import type { DesktopSettingsState } from "../../../settings/settings-state.ts";
import type { DesktopDebugLogCategory, DesktopDebugMenuItem } from "../../debug-options.ts";
import type { ThreadReadyNotification, UserActivityState } from "../contract/shell.ts";
import type { PageUpdaterState } from "../contract/updater.ts";
import { answering, missing } from "./operation.ts";

const NO_DEBUG_OPTIONS = "Desktop debug options unavailable.";

/**
 * The getters answer null, which differs from a real empty list or a real false: no debug options
 * exist at all. Check for it before using the value.
 */
export const debugOptions = {
  applyDesktopDebugLogCategories: missing<(categories: DesktopDebugLogCategory[]) => unknown>(NO_DEBUG_OPTIONS),
  applyTranscriptProvenanceDebugEnabled: missing<(enabled: boolean) => unknown>(NO_DEBUG_OPTIONS),
  getDesktopDebugLogCategories: answering<() => DesktopDebugLogCategory[] | null>(null),
  getTranscriptProvenanceDebugEnabled: answering<() => boolean | null>(null),
  setRendererDebugMenuItems: missing<(items: DesktopDebugMenuItem[]) => unknown>(NO_DEBUG_OPTIONS),
};

export const notifications = {
  hideThreadReadyNotification: missing<(clientThreadId: string) => unknown>("Desktop notifications unavailable."),
  showThreadReadyNotification: missing<(notification: ThreadReadyNotification) => unknown>(
    "Desktop notifications unavailable.",
  ),
};

/**
 * No activity state would be neutral, so the read throws instead of making a claim about the user.
 */
export const userActivity = {
  getUserActivityState: missing<() => UserActivityState>("Desktop user activity unavailable."),
};

export const unreadBadge = {
  setDesktopUnreadThreadCount: missing<(count: number) => void>("Desktop unread badge unavailable."),
};

/**
 * A restart can answer false to show that it won't happen. Quitting returns nothing, so only an
 * error can tell its caller the same.
 */
export const lifecycle = {
  requestAppQuit: missing<(request: { allowRelaunch: boolean; source: string }) => void>("Desktop quit unavailable."),
  requestAppRestart: answering<(request: { source: string }) => boolean>(false),
  handleDesktopSystemResume: missing<() => void>("Desktop system resume testing is unavailable."),
  handleDesktopSystemSuspend: missing<() => void>("Desktop system suspend testing is unavailable."),
};

const NO_SETTINGS = "Desktop settings unavailable.";

/**
 * Only the preview assets may be absent without an error. Their type allows null from a supplied
 * component too, so callers have to handle it anyway.
 */
export const settings = {
  /** Tells everyone who follows the settings, both windows included. */
  broadcastDesktopSettingsState: missing<() => void>(NO_SETTINGS),
  buildDesktopSettingsState: missing<() => DesktopSettingsState>(NO_SETTINGS),
  listDesktopFontFamilies: missing<() => Promise<string[]>>(NO_SETTINGS),
  resetDesktopSettings: missing<(section: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
  resolveSettingsPreviewAssets: answering<() => SettingsPreviewAssets | null>(null),
  /** Takes a document, or a function that makes it from the latest one when the write's turn has come. */
  saveDesktopSettings: missing<(settings: unknown) => Promise<DesktopSettingsState>>(NO_SETTINGS),
};

/**
 * A false from `checkNow` or `requestQuitAndInstall` means here that nothing was started, so no
 * quit will follow. The state has no such neutral value and throws.
 */
export const updater = {
  checkNow: answering<() => boolean>(false),
  getRendererDesktopUpdaterState: missing<() => PageUpdaterState>("Desktop updater unavailable."),
  requestQuitAndInstall: answering<() => boolean>(false),
};

/**
 * Both `tags` and `contexts` are required, so a caller with nothing to add passes empty objects.
 */
type Report = (
  error: Error,
  context: { tags: Record<string, string>; contexts: Record<string, Record<string, unknown>> },
) => unknown;

/**
 * Stays silent without a component, because a throw here would replace the error that is being
 * reported.
 */
export const crashReporting = {
  captureException: answering<Report>(undefined),
};
