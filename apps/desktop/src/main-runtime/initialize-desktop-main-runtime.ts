import { resolveForgebayProfile } from "@orvane/forgebay-core/state-directory";
import { WINDOW_TITLE } from "../foundation/app-identity.ts";
import type { CrashReporter } from "../foundation/crash-reporting.ts";
import { assertDesktopForgebayStateProfile, type DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import { resolveDesktopControlPlaneBaseUrl } from "../foundation/service-urls.ts";
import type { PlatformImage } from "../platform/images.ts";
import type { Platform } from "../platform/platform.ts";
import { isAllowedDesktopAppUrl, shouldAllowMainWindowNavigation } from "../security/desktop-security.ts";
import { createSessionSecurity } from "../security/session-security.ts";
import { listDesktopFontFamilies } from "../settings/list-desktop-font-families.ts";
import { signInWithDesktopBrowser } from "../sign-in/browser-sign-in.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { relaunchAppImageAfterExit } from "../updates/relaunch-appimage-after-exit.ts";
import { createUpdaterStateSubscriber } from "../updates/updater-state-subscriber.ts";
import { createAccounts } from "./accounts/create-accounts.ts";
import { createAuthStorageProblemReport } from "./accounts/report-auth-storage-problem.ts";
import { builtInPart } from "./bridge/components/operation.ts";
import { tray } from "./bridge/components/tray.ts";
import { registerDesktopIpc } from "./bridge/register-desktop-ipc.ts";
import { createSenderCheck } from "./bridge/sender.ts";
import { createDesktopSurfaces } from "./create-desktop-surfaces.ts";
import { createExternalOpener } from "./external-opener.ts";
import { followAppLifecycle } from "./follow-app-lifecycle.ts";
import { resolveDefaultStartUrl } from "./launch-urls/default-start-url.ts";
import { createLaunchUrls } from "./launch-urls/launch-urls.ts";
import type { ProtocolUrlQueue } from "./launch-urls/protocol-url-queue.ts";
import { registerDesktopAppProtocolClient } from "./launch-urls/register-desktop-app-protocol-client.ts";
import { resolveLocalPages } from "./local-pages.ts";
import { createMainWindowServices } from "./main-window-services.ts";
import { createQuitSequence } from "./quit/quit-sequence.ts";
import { createAppRestart } from "./quit/request-app-restart.ts";
import { createSettingsRuntime } from "./settings-runtime.ts";
import { createSystemEvents } from "./system-events.ts";
import { createDesktopContextMenu } from "./windows/context-menu.ts";
import { createTerminalContextMenu } from "./windows/terminal-context-menu.ts";
import { installTerminalImagePasteShortcut } from "./windows/terminal-image-paste.ts";
import { createWindowRuntime, type WindowRuntime } from "./windows/window-runtime.ts";
import { createMainWindowStateStore, resolveMainWindowStatePath } from "./windows/window-state-store.ts";

const MAIN_WINDOW_PROBE_TIMEOUT_MS = 1_500;

export interface MainRuntimeInputs {
  appIconPath: string;
  crashReports: CrashReporter;
  desktopUpdater: DesktopUpdater;
  dockIconPath: string | null;
  /** Ends the process when its first windows can't be made. */
  endFailedStart(error: unknown): Promise<void>;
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
  const { appIconPath, crashReports, desktopUpdater, dockIconPath, platform, protocolUrls, runtimeProfile } = inputs;
  const { app, BrowserWindow, clipboard, dialog, Menu, nativeTheme, powerMonitor } = platform;
  const { argv, env } = process;
  assertDesktopForgebayStateProfile({ runtimeProfile, forgebayProfile: resolveForgebayProfile() });

  const pages = resolveLocalPages(inputs.srcDir);
  const appIcon = dockIconPath === null ? null : loadImage(platform, dockIconPath);
  let windowRuntime: WindowRuntime | null = null;
  const getWindowRuntime = () => {
    if (!windowRuntime) throw new Error("Window runtime is not initialized.");
    return windowRuntime;
  };
  const getMainWindow = () => windowRuntime?.getMainWindow() ?? null;
  const isAllowedAppUrl = (url: string) => isAllowedDesktopAppUrl(url, { runtimeProfile });

  const mainWindowStateStore = createMainWindowStateStore({
    screen: platform.screen,
    statePath: resolveMainWindowStatePath(app.getPath("userData")),
  });

  const defaultStartUrl = resolveDefaultStartUrl({ env, runtimeProfile });
  const launchUrls = createLaunchUrls({
    argv,
    defaultStartUrl,
    getReadyWindows: () => (app.isReady() ? windowRuntime : null),
    protocolUrls,
    runtimeProfile,
  });

  const { authStorage, onboardingStore, serviceClient } = createAccounts({
    app,
    crashReports,
    onStorageProblem: (...problem) => reportAuthStorageProblem(...problem),
    platform: process.platform,
    safeStorage: platform.safeStorage,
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
      { step: "desktop-updater.prepareForQuit", run: desktopUpdater.prepareForQuit },
      {
        step: "windowRuntime.clearDesktopTerminalBellAttention",
        run: getWindowRuntime().clearDesktopTerminalBellAttention,
      },
      {
        step: "notificationRuntime.clearThreadReadyNotifications",
        run: notifications.clearThreadReadyNotifications,
      },
      { step: "desktopControlPlaneClient.close", run: serviceClient.close, logsOutcome: true },
    ],
    getConnectionState: serviceClient.getConnectionState,
  });
  const requestAppRestart = createAppRestart({
    app,
    argv,
    env,
    quit,
    relaunchAppImageAfterExit,
    updater: desktopUpdater,
  });
  const reportAuthStorageProblem = createAuthStorageProblemReport({
    crashReports,
    dialog,
    getMainWindow,
    requestAppRestart,
  });

  const externalOpener = createExternalOpener({ shell: platform.shell });
  const mainWindowServices = createMainWindowServices({ app, getWindowRuntime });
  const { applicationMenu, debugOptions, notifications, selectedAlias, unreadBadge, userActivity } =
    createDesktopSurfaces({
      getWindowRuntime,
      mainWindowServices,
      platform,
      quit,
      settings,
      updater: desktopUpdater,
    });
  const systemEvents = createSystemEvents({
    getWindowRuntime,
    isQuitting: quit.isQuitting,
    launchUrls,
    updater: desktopUpdater,
  });
  const getRendererDesktopUpdaterState = () => ({ ...desktopUpdater.getState(), localSetupWorkActive: false });
  const broadcastDesktopSettingsState = () => {
    unreadBadge.applyDesktopUnreadThreadBadge();
    getWindowRuntime().broadcastDesktopSettingsState();
  };

  windowRuntime = createWindowRuntime({
    ...pages,
    app,
    BrowserWindow,
    buildDesktopSettingsState: settings.buildDesktopSettingsState,
    getDesktopUpdaterState: getRendererDesktopUpdaterState,
    isAllowedAppUrl,
    isQuitting: quit.isQuitting,
    mainWindowIconPath: appIcon && appIconPath,
    mainWindowProbeRequest: (options) => platform.net.request(options),
    mainWindowProbeTimeoutMs: MAIN_WINDOW_PROBE_TIMEOUT_MS,
    mainWindowStateStore,
    onMainWindowCreated: (window) => installTerminalImagePasteShortcut({ clipboard, runtimeProfile, window }),
    onMainWindowDestroyedWhileQuitting: quit.resumeQuitAfterMainWindowDestroy,
    onMainWindowUrlChange(url) {
      launchUrls.setPending(null);
      selectedAlias.syncSelectedAliasFromUrl(url);
    },
    openValidatedExternalUrl: externalOpener.openValidatedExternalUrl,
    resolveMainWindowHandoffNavigationPath: launchUrls.resolveDesktopHandoffNavigationPath,
    resolveMainWindowInternalNavigationPath: launchUrls.resolveDesktopInternalNavigationPath,
    resolveStartUrl: () => launchUrls.getPending() ?? settings.resolveStartUrl(),
    shouldAllowMainWindowNavigation: (navigation) => shouldAllowMainWindowNavigation({ ...navigation, runtimeProfile }),
    WebContentsView: platform.WebContentsView,
    whenSettingsSaved: settings.whenSettingsSaved,
    windowTitle: WINDOW_TITLE,
  });

  desktopUpdater.subscribe(
    createUpdaterStateSubscriber({
      app,
      broadcastDesktopUpdaterState: windowRuntime.broadcastDesktopUpdaterState,
      dialog,
      getMainWindow,
      rebuildApplicationMenu: applicationMenu.buildApplicationMenu,
    }),
  );

  const sessionSecurity = createSessionSecurity({
    getMainWindow,
    runtimeProfile,
    showDesktopContextMenu: createDesktopContextMenu({ ...externalOpener, BrowserWindow, clipboard, Menu }),
  });

  const senders = createSenderCheck({
    getMainWindow,
    isAllowedAppUrl,
    settingsPagePath: pages.settingsWindowHtmlPath,
  });
  const showDesktopTerminalContextMenu = createTerminalContextMenu({ ...senders, clipboard, getMainWindow, Menu });

  followAppLifecycle({
    app,
    createFirstWindows() {
      if (appIcon) app.dock?.setIcon(appIcon);
      registerDesktopAppProtocolClient({ app, appIconPath, argv, env, homeDir: env.HOME });
      unreadBadge.applyDesktopUnreadThreadBadge();
      sessionSecurity.configureDesktopSessionSecurity(platform.session.defaultSession);
      registerDesktopIpc({
        components: {
          applicationMenu,
          authStorage,
          browserSignIn: {
            resolveDesktopControlPlaneBaseUrl: () => resolveDesktopControlPlaneBaseUrl({ isPackaged: app.isPackaged }),
            signInWithDesktopBrowser,
          },
          controlPlaneClient: serviceClient,
          crashReporting: crashReports,
          debugOptions,
          lifecycle: { ...systemEvents, requestAppQuit: quit.requestAppQuit, requestAppRestart },
          mainWindowServices: {
            ...mainWindowServices,
            ...externalOpener,
            openDesktopMcpHandoff: launchUrls.openDesktopMcpHandoff,
            showDesktopTerminalContextMenu,
          },
          notifications,
          onboardingStore,
          settings: { ...settings, broadcastDesktopSettingsState, listDesktopFontFamilies },
          tray: builtInPart(tray, selectedAlias, [
            "approveAlternatePort",
            "getSelectedPortState",
            "refreshLocalhostOwner",
            "removeLocalPreviewExecutionInstance",
            "setAttentionCount",
            "setLocalhostOwner",
            "setLocalPreviewEnabled",
            "setLocalPreviewWakeOnRequest",
            "setSelectedLocalPreviewRuntimeContext",
            "setSelectedPortRuntimeContext",
            "unpinAlternatePort",
          ]),
          unreadBadge,
          updater: { ...desktopUpdater, getRendererDesktopUpdaterState },
          userActivity: { getUserActivityState: userActivity.getState },
          windows: getWindowRuntime(),
        },
        getMainWindow,
        platform,
        runtimeProfile,
        senders,
      });
      desktopUpdater.start();
      nativeTheme.on("updated", broadcastDesktopSettingsState);
      applicationMenu.buildApplicationMenu();
      getWindowRuntime().createMainWindow();
      getWindowRuntime().broadcastDesktopUpdaterState();
    },
    endFailedStart: inputs.endFailedStart,
    getWindowRuntime,
    powerMonitor,
    quit,
    sessionSecurity,
    systemEvents,
    userActivity,
  });
}

/** Null for a file that is missing or holds no picture. */
function loadImage({ nativeImage }: Platform, path: string): PlatformImage | null {
  const image = nativeImage.createFromPath(path);
  return image.isEmpty() ? null : image;
}
