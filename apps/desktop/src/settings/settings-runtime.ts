/*
 * Holds the desktop settings in memory, keeps them in a JSON file in the user data folder, and
 * derives from them the start URL, the native theme and the state that pages show. Loading at
 * start-up replaces the defaults in `current`, which the getters read. A save takes a turn in
 * which it copies `current`, builds the next settings, writes the file and then replaces
 * `current`. Saves of preferences go on to apply the theme, ask for a reload if the server address
 * changed, and return a new state; saves of pins and owners end with the write.
 */
import { join } from "node:path";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { resolveDesktopDaemonSocketPath } from "../foundation/daemon-socket-path.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PlatformApp } from "../platform/app.ts";
import type { PlatformNativeTheme } from "../platform/system.ts";
import {
  buildDesktopSecurityState,
  describeBlockedDesktopUrl,
  enforceDesktopServerBaseUrlPolicy,
} from "../security/desktop-security.ts";
import {
  createDefaultDesktopSettings,
  type DesktopLocalhostOwners,
  type DesktopSettings,
  type LocalPreviewPin,
  normalizeDesktopSettings,
} from "./desktop-settings.ts";
import { LOG_TAG } from "./log-tag.ts";
import { resolveSettingsPreviewAssets } from "./preview-assets.ts";
import { createSettingsFile } from "./settings-file.ts";
import {
  buildDesktopSettingsPayload,
  type DesktopSettingsState,
  resetDesktopSettingsSection,
} from "./settings-state.ts";

export interface SettingsRuntimeDependencies {
  app: Pick<PlatformApp, "getAppPath" | "getPath">;
  nativeTheme: Pick<PlatformNativeTheme, "shouldUseDarkColors" | "themeSource">;
  runtimeProfile: DesktopRuntimeProfile;
  resolveDefaultStartUrl: () => string;
  /** Called when the server address has changed: the main window has to load again. */
  onReloadForServerBaseUrlChange: () => void;
  platform?: NodeJS.Platform;
}

export type SettingsRuntime = ReturnType<typeof createSettingsRuntime>;

/** Owns the settings. Its readers see what is on disk; its writers take turns, so that none undoes another's change. */
export function createSettingsRuntime({
  app,
  nativeTheme,
  runtimeProfile,
  resolveDefaultStartUrl,
  onReloadForServerBaseUrlChange,
  platform = process.platform,
}: SettingsRuntimeDependencies) {
  const file = createSettingsFile(join(app.getPath("userData"), "desktop-settings.json"));
  // These defaults hold until `loadSettingsSync` runs. A save before that would build on them and
  // replace what the file has stored.
  let current = createDefaultDesktopSettings(platform);
  const writes = createTurns();

  return {
    applyDesktopNativeThemeSource,
    buildDesktopSettingsState,
    // Callers get copies, so that changing the returned value can't alter `current` outside a
    // turn.
    getDesktopLocalPreviewPins: (): LocalPreviewPin[] => structuredClone(current.localPreviews),
    getDesktopLocalhostOwners: (): DesktopLocalhostOwners => structuredClone(current.localhostOwnerByUserId),
    loadSettingsSync,
    resolveCurrentDaemonSocketPath: (): string => resolveDesktopDaemonSocketPath({ runtimeProfile, platform }),
    resolveSettingsPreviewAssets: () => resolveSettingsPreviewAssets(app.getAppPath()),
    resolveStartUrl,
    resetDesktopSettings,
    saveDesktopLocalPreviewPins,
    saveDesktopLocalhostOwners,
    saveDesktopSettings,
    whenSettingsSaved: writes.whenIdle,
  };

  // Replaces `current` without taking a turn, so it belongs before the first save: a write that is
  // still running would put its own settings over the loaded ones when it ends.
  function loadSettingsSync(): DesktopSettings {
    const settings = normalizeDesktopSettings(file.readSync(), platform, (error) => {
      console.warn(LOG_TAG, "dropped an unreadable settings record", { error: errorMessage(error) });
    });
    const { general } = settings.app;
    // A refused server address doesn't stop the load: it is logged, and the user's other settings
    // are kept. In `saveDesktopSettings` the same refusal makes the save fail instead.
    try {
      general.serverBaseUrl = enforceDesktopServerBaseUrlPolicy(general.serverBaseUrl, { runtimeProfile });
    } catch (error) {
      const url = describeBlockedDesktopUrl(general.serverBaseUrl);
      console.warn(LOG_TAG, "blocked configured server base url", { url, error: errorMessage(error) });
      general.serverBaseUrl = "";
    }
    current = settings;
    return structuredClone(settings);
  }

  // Loading doesn't call this, so whoever loads the settings has to apply the theme as well. After
  // a change of preferences, `writePreferences` does it.
  function applyDesktopNativeThemeSource(): void {
    nativeTheme.themeSource = current.app.appearance.themeMode;
  }

  function buildDesktopSettingsState(): DesktopSettingsState {
    return buildDesktopSettingsPayload({
      settings: current,
      prefersDark: nativeTheme.shouldUseDarkColors,
      platform,
      security: buildDesktopSecurityState({ runtimeProfile }),
    });
  }

  function resolveStartUrl(): string {
    const { serverBaseUrl } = current.app.general;
    // The leading slash replaces the whole path of the base address: a server address with the
    // path /team gives /desktop on that host, not /team/desktop.
    return serverBaseUrl ? new URL("/desktop", serverBaseUrl).href : resolveDefaultStartUrl();
  }

  /**
   * Saves the given settings, or what a function makes of the latest ones. Only a function can keep changes that other
   * callers have just made.
   */
  function saveDesktopSettings(request: unknown): Promise<DesktopSettingsState> {
    // A function runs inside the turn and gets a copy of the latest settings, which it may change.
    // It has to return its result directly, because a promise would be normalised as if it were
    // the settings.
    return writePreferences((latest) => {
      const requested = normalizeDesktopSettings(typeof request === "function" ? request(latest) : request, platform);
      const { general } = requested.app;
      // An error thrown here rejects the save before the file is written, so both `current` and
      // the file stay as they were.
      general.serverBaseUrl = enforceDesktopServerBaseUrlPolicy(general.serverBaseUrl, { runtimeProfile });
      return requested;
    });
  }

  function resetDesktopSettings(sectionId: unknown): Promise<DesktopSettingsState> {
    return writePreferences((latest) => resetDesktopSettingsSection(latest, sectionId, platform));
  }

  async function saveDesktopLocalPreviewPins(localPreviews: readonly LocalPreviewPin[]): Promise<void> {
    // The pins come from the caller, so the merged settings are normalised again before they are
    // written. The other fields come from the latest settings, not from what the caller last saw.
    await write((latest) => normalizeDesktopSettings({ ...latest, localPreviews }, platform));
  }

  async function saveDesktopLocalhostOwners(localhostOwnerByUserId: DesktopLocalhostOwners): Promise<void> {
    await write((latest) => normalizeDesktopSettings({ ...latest, localhostOwnerByUserId }, platform));
  }

  /** Keeps the saved preview pins and localhost owners: pages edit only preferences. */
  async function writePreferences(build: (latest: DesktopSettings) => DesktopSettings): Promise<DesktopSettingsState> {
    const { previous, next } = await write((latest) => {
      // Copied before `build` runs, since `build` may change the object that it receives.
      const { localPreviews, localhostOwnerByUserId } = structuredClone(latest);
      // The two kept fields come last, so they win over whatever `build` returned for them.
      return { ...build(latest), localPreviews, localhostOwnerByUserId };
    });
    // The theme source is set before the state below reads `shouldUseDarkColors`.
    applyDesktopNativeThemeSource();
    // Both addresses are compared in their stored form, so saving the same address again causes no
    // reload.
    if (next.app.general.serverBaseUrl !== previous.app.general.serverBaseUrl) onReloadForServerBaseUrlChange();
    return buildDesktopSettingsState();
  }

  function write(build: (latest: DesktopSettings) => DesktopSettings) {
    // The caller reports a failed write; later writes build on what is on disk.
    return writes.take(async () => {
      const previous = current;
      // `build` works on a copy: if it throws or the write fails, `previous` is still intact and
      // remains `current`.
      const next = build(structuredClone(previous));
      await file.write(next);
      // Assigned only after the write has succeeded, so that readers don't see settings that
      // failed to reach the disk.
      current = next;
      return { previous, next };
    });
  }
}
