import { type JsonRecord, readBoolean, readChoice, readRecord } from "@orvane/forgebay-core/read-value";

export const DESKTOP_THREAD_READY_NOTIFICATION_MODES = ["off", "unfocused", "always"] as const;
export const DESKTOP_APP_THEME_MODES = ["system", "dark", "light"] as const;

export type DesktopAppThemeMode = (typeof DESKTOP_APP_THEME_MODES)[number];
export type CodexFollowUpMode = "queue" | "steer";

export interface DesktopAppSettings {
  general: {
    /** The server from which the main window loads the web application. If empty, the default start URL is used. */
    serverBaseUrl: string;
  };
  appearance: { themeMode: DesktopAppThemeMode };
  notifications: {
    unreadBadge: boolean;
    threadReadyNotificationMode: (typeof DESKTOP_THREAD_READY_NOTIFICATION_MODES)[number];
    playSound: boolean;
  };
  browser: {
    passkeyForwarding: boolean;
    /** The user has been asked once, or has chosen without being asked. */
    passkeyForwardingPrompted: boolean;
  };
  workbench: {
    defaultLayout: "split" | "agent" | "terminal";
    codex: { followUpMode: CodexFollowUpMode };
    /** Always "steer". It is kept because pages still read it. */
    claude: { followUpMode: "steer" };
    threadList: { showProviderLogos: boolean };
  };
}

export function normalizeAppAppearance(
  appearance: JsonRecord,
  legacyThemeMode: unknown,
): DesktopAppSettings["appearance"] {
  const themeMode = Object.hasOwn(appearance, "themeMode") ? appearance.themeMode : legacyThemeMode;
  return { themeMode: readChoice(themeMode, DESKTOP_APP_THEME_MODES, "system") };
}

export function normalizeAppNotifications(notifications: JsonRecord): DesktopAppSettings["notifications"] {
  const { threadReadyPreview } = notifications;
  const legacyMode = threadReadyPreview === false ? "off" : "unfocused";
  return {
    unreadBadge: readBoolean(notifications.unreadBadge, true),
    threadReadyNotificationMode: readChoice(
      notifications.threadReadyNotificationMode,
      DESKTOP_THREAD_READY_NOTIFICATION_MODES,
      legacyMode,
    ),
    playSound: readBoolean(notifications.playSound, true),
  };
}

export function normalizeAppBrowser(browser: JsonRecord): DesktopAppSettings["browser"] {
  const passkeyForwarding = readBoolean(browser.passkeyForwarding, false);
  // In settings saved before the prompt existed, a stored choice shows that the user has decided already.
  const hasChosen = Object.hasOwn(browser, "passkeyForwarding");
  return {
    passkeyForwarding,
    passkeyForwardingPrompted: passkeyForwarding || readBoolean(browser.passkeyForwardingPrompted, hasChosen),
  };
}

export function normalizeAppWorkbench(workbench: JsonRecord): DesktopAppSettings["workbench"] {
  return {
    defaultLayout: readChoice(workbench.defaultLayout, ["split", "agent", "terminal"], "split"),
    codex: { followUpMode: readChoice(readRecord(workbench.codex).followUpMode, ["queue", "steer"], "queue") },
    claude: { followUpMode: "steer" },
    threadList: { showProviderLogos: readBoolean(readRecord(workbench.threadList).showProviderLogos, false) },
  };
}
