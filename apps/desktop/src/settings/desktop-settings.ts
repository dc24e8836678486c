import { type JsonRecord, readRecord } from "@orvane/forgebay-core/read-value";
import {
  type DesktopAppSettings,
  normalizeAppAppearance,
  normalizeAppBrowser,
  normalizeAppNotifications,
  normalizeAppWorkbench,
} from "./app-settings.ts";
import { type LocalPreviewPin, normalizeDesktopLocalPreviewPins } from "./local-preview-pins.ts";
import { type DesktopLocalhostOwners, normalizeDesktopLocalhostOwners } from "./localhost-owners.ts";
import { normalizeServerBaseUrl } from "./server-base-url.ts";
import { type DesktopTerminalSettings, normalizeTerminalSettings } from "./terminal-settings.ts";

export type { DesktopAppSettings, DesktopAppThemeMode } from "./app-settings.ts";
export type { LocalPreviewPin } from "./local-preview-pins.ts";
export {
  type DesktopLocalhostOwner,
  type DesktopLocalhostOwners,
  normalizeDesktopLocalhostOwner,
} from "./localhost-owners.ts";
export { normalizeServerBaseUrl } from "./server-base-url.ts";
export type { DesktopTerminalSettings } from "./terminal-settings.ts";

/** Every preference that belongs to this computer. */
export interface DesktopSettings {
  localPreviews: LocalPreviewPin[];
  localhostOwnerByUserId: DesktopLocalhostOwners;
  app: DesktopAppSettings;
  terminal: DesktopTerminalSettings;
}

export function createDefaultDesktopSettings(platform: NodeJS.Platform = process.platform): DesktopSettings {
  return normalizeDesktopSettings(null, platform);
}

/**
 * Makes a complete document of anything: unusable values take their defaults, older fields move to their new places.
 * The error of an invalid server address or localhost owner goes to `reject`, which throws it by default. If `reject`
 * returns, only that record is dropped.
 */
export function normalizeDesktopSettings(
  value: unknown,
  platform: NodeJS.Platform = process.platform,
  reject: (error: unknown) => void = rethrow,
): DesktopSettings {
  const document = readRecord(value);
  const app = readRecord(document.app);
  // Older documents have the app's theme among the terminal's colours.
  const legacyThemeMode = readRecord(readRecord(document.terminal).colorScheme).mode;
  return {
    localPreviews: normalizeDesktopLocalPreviewPins(document.localPreviews),
    localhostOwnerByUserId: normalizeDesktopLocalhostOwners(document.localhostOwnerByUserId, reject),
    app: {
      general: { serverBaseUrl: readServerBaseUrl(document, readRecord(app.general), reject) },
      appearance: normalizeAppAppearance(readRecord(app.appearance), legacyThemeMode),
      notifications: normalizeAppNotifications(readRecord(app.notifications)),
      browser: normalizeAppBrowser(readRecord(app.browser)),
      workbench: normalizeAppWorkbench(readRecord(app.workbench)),
    },
    terminal: normalizeTerminalSettings(document.terminal, platform),
  };
}

function readServerBaseUrl(document: JsonRecord, general: JsonRecord, reject: (error: unknown) => void): string {
  try {
    return normalizeServerBaseUrl((Object.hasOwn(general, "serverBaseUrl") ? general : document).serverBaseUrl);
  } catch (error) {
    reject(error);
    return "";
  }
}

function rethrow(error: unknown): never {
  throw error;
}
