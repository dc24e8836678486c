import { join } from "node:path";
import { resolveForgebayProfile } from "@orvane/forgebay-core/state-directory";
import { resolveDefaultStartUrl } from "../foundation/default-start-url.ts";
import { assertDesktopForgebayStateProfile, type DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { PlatformImage } from "../platform/images.ts";
import type { Platform } from "../platform/platform.ts";
import { shouldAllowMainWindowNavigation } from "../security/desktop-security.ts";
import { createSessionSecurity } from "../security/session-security.ts";
import type { ProtocolUrlQueue } from "../start/protocol-url-queue.ts";
import { MAIN_WINDOW_PROBE_TIMEOUT_MS, WINDOW_TITLE } from "../start/startup-constants.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { relaunchAppImageAfterExit } from "../updates/relaunch-appimage-after-exit.ts";
import { registerDesktopIpc } from "./bridge/register-desktop-ipc.ts";
import { createDebugOptions } from "./debug-options.ts";
import { createExternalOpener } from "./external-opener.ts";
import { followAppLifecycle } from "./follow-app-lifecycle.ts";
import { createLaunchUrls } from "./launch-urls/launch-urls.ts";
import { registerDesktopAppProtocolClient } from "./launch-urls/register-desktop-app-protocol-client.ts";
import { createMainWindowServices } from "./main-window-services.ts";
import { createQuitSequence } from "./quit/quit-sequence.ts";
import { createAppRestart } from "./quit/request-app-restart.ts";
import { createSettingsRuntime } from "./settings-runtime.ts";
import { createSystemEvents } from "./system-events.ts";
import { createUnreadBadge } from "./unread-badge.ts";
import { createWindowRuntime, type WindowRuntime } from "./windows/window-runtime.ts";
import { createMainWindowStateStore, resolveMainWindowStatePath } from "./windows/window-state-store.ts";

export interface MainRuntimeInputs {
  appIconPath: string;
  desktopUpdater: DesktopUpdater;
  dockIconPath: string | null;
  platform: Platform;
  protocolUrls: ProtocolUrlQueue;
  runtimeProfile: DesktopRuntimeProfile;
  srcDir: string;
}

/**
 * Puts the main process together, in one synchronous step: a component built early reaches a later one only through a
 * function that looks it up when called.
 */
export function initializeDesktopMainRuntime(inputs: MainRuntimeInputs): void {
  const { appIconPath, desktopUpdater, dockIconPath, platform, protocolUrls, runtimeProfile, srcDir } = inputs;
  const { app, nativeTheme, powerMonitor } = platform;
  const { argv, env } = process;
  assertDesktopForgebayStateProfile({ runtimeProfile, forgebayProfile: resolveForgebayProfile() });

  const userDataPath = app.getPath("userData");
  const resolveBridgeScript = (page: string) => join(srcDir, "..", "build", `${page}.preload.js`);
  const settingsWindowHtmlPath = join(srcDir, "settings-window", "index.html");
  let windowRuntime: WindowRuntime | null = null;
  const getWindowRuntime = () => {
    if (!windowRuntime) throw new Error("Window runtime is not initialized.");
    return windowRuntime;
  };

  const mainWindowStateStore = createMainWindowStateStore({
    screen: platform.screen,
    statePath: resolveMainWindowStatePath(userDataPath),
  });
  const appIcon = dockIconPath === null ? null : loadImage(platform, dockIconPath);

  const defaultStartUrl = resolveDefaultStartUrl({ env, runtimeProfile });
  const launchUrls = createLaunchUrls({
    argv,
    defaultStartUrl,
    getReadyWindows: () => (app.isReady() ? windowRuntime : null),
    protocolUrls,
    runtimeProfile,
  });

  const settings = createSettingsRuntime({
    app,
    nativeTheme,
    onReloadForServerBaseUrlChange: () => void windowRuntime?.beginMainWindowLoad(),
    resolveDefaultStartUrl: () => defaultStartUrl,
    runtimeProfile,
  });
  settings.loadSettingsSync();
  settings.applyDesktopNativeThemeSource();

  const quit = createQuitSequence({
    app,
    cleanUpSteps: () => [
      { step: "desktop-updater.prepareForQuit", run: () => desktopUpdater.prepareForQuit() },
      {
        step: "windowRuntime.clearDesktopTerminalBellAttention",
        run: () => getWindowRuntime().clearDesktopTerminalBellAttention(),
      },
    ],
  });
  const requestAppRestart = createAppRestart({
    app,
    argv,
    env,
    quit,
    relaunchAppImageAfterExit,
    updater: desktopUpdater,
  });
  const externalOpener = createExternalOpener({ shell: platform.shell });
  const mainWindowServices = createMainWindowServices({ getWindowRuntime });
  const getRendererDesktopUpdaterState = () => ({ ...desktopUpdater.getState(), localSetupWorkActive: false });
  const unreadBadge = createUnreadBadge({
    app,
    isUnreadBadgeEnabled: () => settings.buildDesktopSettingsState().settings.app.notifications.unreadBadge,
    platform: process.platform,
  });
  const broadcastDesktopSettingsState = () => {
    unreadBadge.applyDesktopUnreadThreadBadge();
    getWindowRuntime().broadcastDesktopSettingsState();
  };

  const debugOptions = createDebugOptions({
    refreshApplicationMenu: () => {},
    sendMainWindowEvent: (channel, payload) => getWindowRuntime().sendMainWindowEvent(channel, payload),
  });
  const systemEvents = createSystemEvents({
    getWindowRuntime,
    isQuitting: quit.isQuitting,
    launchUrls,
    updater: desktopUpdater,
  });

  windowRuntime = createWindowRuntime({
    app,
    BrowserWindow: platform.BrowserWindow,
    WebContentsView: platform.WebContentsView,
    buildDesktopSettingsState: settings.buildDesktopSettingsState,
    getDesktopUpdaterState: getRendererDesktopUpdaterState,
    isQuitting: quit.isQuitting,
    mainWindowBootHtmlPath: join(srcDir, "boot-window", "index.html"),
    mainWindowBridgeScriptPath: resolveBridgeScript("main-window"),
    mainWindowIconPath: appIcon && appIconPath,
    mainWindowNavigationOverlayBridgeScriptPath: resolveBridgeScript("navigation-overlay"),
    mainWindowProbeRequest: (options) => platform.net.request(options),
    mainWindowProbeTimeoutMs: MAIN_WINDOW_PROBE_TIMEOUT_MS,
    mainWindowStateStore,
    onMainWindowDestroyedWhileQuitting: quit.resumeQuitAfterMainWindowDestroy,
    onMainWindowUrlChange: () => launchUrls.setPending(null),
    openValidatedExternalUrl: externalOpener.openValidatedExternalUrl,
    resolveMainWindowHandoffNavigationPath: (url, { source }) =>
      launchUrls.resolveDesktopHandoffNavigationPath(url, source),
    resolveMainWindowInternalNavigationPath: (url, { source }) =>
      launchUrls.resolveDesktopInternalNavigationPath(url, source),
    resolveStartUrl: () => launchUrls.getPending() ?? settings.resolveStartUrl(),
    settingsWindowBridgeScriptPath: resolveBridgeScript("settings-window"),
    settingsWindowHtmlPath,
    shouldAllowMainWindowNavigation: (navigation) => shouldAllowMainWindowNavigation({ ...navigation, runtimeProfile }),
    windowTitle: WINDOW_TITLE,
  });

  const sessionSecurity = createSessionSecurity({
    getMainWindow: () => getWindowRuntime().getMainWindow(),
    runtimeProfile,
    showDesktopContextMenu: () => {},
  });
  const registerDesktopIpcHandlers = () =>
    registerDesktopIpc({
      components: {
        debugOptions,
        lifecycle: { ...systemEvents, requestAppQuit: quit.requestAppQuit, requestAppRestart },
        mainWindowServices: { ...mainWindowServices, ...externalOpener },
        settings: { ...settings, broadcastDesktopSettingsState },
        unreadBadge,
        updater: { ...desktopUpdater, getRendererDesktopUpdaterState },
        windows: windowRuntime ?? {},
      },
      getMainWindow: getWindowRuntime().getMainWindow,
      platform,
      runtimeProfile,
      settingsPagePath: settingsWindowHtmlPath,
    });

  followAppLifecycle({
    app,
    createFirstWindows() {
      if (appIcon) app.dock?.setIcon(appIcon);
      registerDesktopAppProtocolClient({ app, appIconPath, argv, env, homeDir: env.HOME });
      unreadBadge.applyDesktopUnreadThreadBadge();
      sessionSecurity.configureDesktopSessionSecurity(platform.session.defaultSession);
      registerDesktopIpcHandlers();
      desktopUpdater.start();
      nativeTheme.on("updated", broadcastDesktopSettingsState);
      getWindowRuntime().createMainWindow();
      getWindowRuntime().broadcastDesktopUpdaterState();
    },
    getWindowRuntime,
    powerMonitor,
    quit,
    sessionSecurity,
    systemEvents,
  });
}

/** Null for a file that is missing or holds no picture. */
function loadImage({ nativeImage }: Platform, path: string): PlatformImage | null {
  const image = nativeImage.createFromPath(path);
  return image.isEmpty() ? null : image;
}
