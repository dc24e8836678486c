/*
 * Creates the settings runtime and adds a broadcast that reaches both the client's components and
 * its windows. Callers and the bridge get the same broadcast, and it also runs whenever the native
 * theme reports an update, once the platform is ready.
 */
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { Platform } from "../platform/platform.ts";
import { listDesktopFontFamilies } from "../settings/list-desktop-font-families.ts";
import { createSettingsRuntime } from "../settings/settings-runtime.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface SettingsDeps extends Pick<WindowAccess, "getWindowRuntime"> {
  defaultStartUrl: string;
  /** Notifies the client's other components; windows are notified separately. */
  onSettingsBroadcast(): void;
  platform: Pick<Platform, "app" | "nativeTheme">;
  runtimeProfile: DesktopRuntimeProfile;
}

/** The user's settings. They are loaded synchronously, because the composers that run next read them right away. */
export function createSettings(deps: SettingsDeps) {
  const { defaultStartUrl, getWindowRuntime, onSettingsBroadcast, platform, runtimeProfile } = deps;
  const { app, nativeTheme } = platform;
  const settings = createSettingsRuntime({
    app,
    nativeTheme,
    // Looked up only when a reload is needed, because the windows are themselves built from these
    // settings and can't exist yet.
    onReloadForServerBaseUrlChange: () => void getWindowRuntime().beginMainWindowLoad(),
    resolveDefaultStartUrl: () => defaultStartUrl,
    runtimeProfile,
  });
  // Comes before the theme source is applied and before anything is returned, so neither works
  // with settings that haven't been loaded.
  settings.loadSettingsSync();
  settings.applyDesktopNativeThemeSource();

  // The broadcast stands after the spread, so it would replace a member of that name in the
  // runtime.
  return {
    ...settings,
    broadcastDesktopSettingsState,
    part: {
      bridge: { settings: { ...settings, broadcastDesktopSettingsState, listDesktopFontFamilies } },
      whenReady: { "nativeTheme.follow": () => nativeTheme.on("updated", broadcastDesktopSettingsState) },
    } satisfies RuntimePart,
  };

  function broadcastDesktopSettingsState(): void {
    onSettingsBroadcast();
    getWindowRuntime().broadcastDesktopSettingsState();
  }
}
