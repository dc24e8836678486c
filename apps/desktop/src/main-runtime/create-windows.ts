/*
 * Builds the window runtime, the session security and the check of senders, with the URL rules
 * tied to one runtime profile. The window runtime and the sender check share a single test for
 * allowed app URLs and the same set of local pages. A main window starts at a launch URL that
 * hasn't been opened yet, or else at the page from the settings. When its URL changes, the pending
 * launch URL is cleared.
 */
import { createSenderCheck } from "../bridge/sender.ts";
import { WINDOW_TITLE } from "../foundation/app-identity.ts";
import type { DesktopRuntimeProfile } from "../foundation/runtime-profile.ts";
import type { LaunchUrls } from "../launch-urls/launch-urls.ts";
import type { QuitSequence } from "../lifecycle/quit-sequence.ts";
import type { Platform } from "../platform/platform.ts";
import { isAllowedDesktopAppUrl, shouldAllowMainWindowNavigation } from "../security/desktop-security.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import { createSessionSecurity } from "../security/session-security.ts";
import type { SettingsRuntime } from "../settings/settings-runtime.ts";
import { createDesktopContextMenu } from "../windows/context-menu.ts";
import { resolveLocalPages } from "../windows/local-pages.ts";
import { createTerminalContextMenu } from "../windows/terminal-context-menu.ts";
import { installTerminalImagePasteShortcut } from "../windows/terminal-image-paste.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import { buildDesktopWindowActivityState } from "../windows/window-activity.ts";
import { buildDesktopWindowChromeState } from "../windows/window-chrome.ts";
import { createWindowRuntime } from "../windows/window-runtime.ts";
import type { WindowRuntimeDeps } from "../windows/window-runtime-deps.ts";
import { createMainWindowStateStore, resolveMainWindowStatePath } from "../windows/window-state-store.ts";
import type { RuntimePart } from "./runtime-parts.ts";

/**
 * The two callbacks take their types from the window runtime's own dependencies, so their
 * signatures can't drift apart.
 */
export interface WindowsDeps
  extends Pick<WindowAccess, "getMainWindow">,
    Pick<WindowRuntimeDeps, "getDesktopUpdaterState" | "onMainWindowUrlChange"> {
  appIconPath: string;
  dockIconPath: string | null;
  externalOpener: ExternalOpener;
  launchUrls: LaunchUrls;
  platform: Platform;
  quit: QuitSequence;
  runtimeProfile: DesktopRuntimeProfile;
  settings: SettingsRuntime;
  srcDir: string;
}

/** The client's windows, what pages in them may do, and the check of which page has sent a request. */
export function createWindows(deps: WindowsDeps) {
  const { externalOpener, getMainWindow, launchUrls, platform, quit, runtimeProfile, settings } = deps;
  const { app, BrowserWindow, clipboard, Menu } = platform;
  const pages = resolveLocalPages(deps.srcDir);
  // Decides about two icons. If it is null, the ready step leaves the dock icon alone, and the
  // main window gets no icon path either, even though `appIconPath` is set.
  const appIcon = loadImage(platform, deps.dockIconPath);
  // Used for the window runtime and for the sender check, so a page the windows accept as the
  // app's is judged the same way when it sends a request.
  const isAllowedAppUrl = (url: string) => isAllowedDesktopAppUrl(url, { runtimeProfile });

  // The local pages are spread first, so a member named below would replace one of theirs.
  const windowRuntime = createWindowRuntime({
    ...pages,
    app,
    BrowserWindow,
    buildDesktopSettingsState: settings.buildDesktopSettingsState,
    dialog: platform.dialog,
    getDesktopUpdaterState: deps.getDesktopUpdaterState,
    isAllowedAppUrl,
    isQuitting: quit.isQuitting,
    mainWindowIconPath: appIcon && deps.appIconPath,
    // Called on `platform.net` at the time of the request, which keeps the method's receiver and
    // leaves `net` untouched during setup.
    mainWindowProbeRequest: (options) => platform.net.request(options),
    mainWindowStateStore: createMainWindowStateStore({
      screen: platform.screen,
      statePath: resolveMainWindowStatePath(app.getPath("userData")),
    }),
    // Runs for each main window that is created, so a window that replaces an earlier one gets the
    // shortcut too.
    onMainWindowCreated: (window) => installTerminalImagePasteShortcut({ clipboard, runtimeProfile, window }),
    onMainWindowDestroyedWhileQuitting: quit.resumeQuitAfterMainWindowDestroy,
    onMainWindowUrlChange(url) {
      // Cleared before the callback runs, so code that looks for a pending link from there doesn't
      // find the old one.
      launchUrls.setPending(null);
      deps.onMainWindowUrlChange(url);
    },
    openValidatedExternalUrl: externalOpener.openValidatedExternalUrl,
    resolveMainWindowHandoffNavigationPath: launchUrls.resolveDesktopHandoffNavigationPath,
    resolveMainWindowInternalNavigationPath: launchUrls.resolveDesktopInternalNavigationPath,
    // Evaluated each time a start page is needed, so a link that came after setup still goes ahead
    // of the page from the settings.
    resolveStartUrl: () => launchUrls.getUnopened() ?? settings.resolveStartUrl(),
    // The call inside goes to the imported function, not to this property of the same name. The
    // profile stands last, so the navigation details can't replace it.
    shouldAllowMainWindowNavigation: (navigation) => shouldAllowMainWindowNavigation({ ...navigation, runtimeProfile }),
    WebContentsView: platform.WebContentsView,
    whenSettingsSaved: settings.whenSettingsSaved,
    windowTitle: WINDOW_TITLE,
  });
  const sessionSecurity = createSessionSecurity({
    getMainWindow,
    runtimeProfile,
    showDesktopContextMenu: createDesktopContextMenu({ ...externalOpener, BrowserWindow, clipboard, Menu }),
  });
  // Takes the path of the settings page separately from the test for app URLs, because that page
  // is a local file of the client.
  const senders = createSenderCheck({
    getMainWindow,
    isAllowedAppUrl,
    settingsPagePath: pages.settingsWindowHtmlPath,
  });

  // Among the ready steps, session security is listed ahead of the main window, so that running
  // them in order configures the default session before a page loads in it.
  return {
    senders,
    sessionSecurity,
    windowRuntime,
    part: {
      bridge: {
        terminalContextMenu: {
          showDesktopTerminalContextMenu: createTerminalContextMenu({ ...senders, clipboard, getMainWindow, Menu }),
        },
        windows: { ...windowRuntime, buildDesktopWindowActivityState, buildDesktopWindowChromeState },
      },
      whenReady: {
        "dockIcon.set": () => appIcon && app.dock?.setIcon(appIcon),
        "sessionSecurity.configure": () =>
          sessionSecurity.configureDesktopSessionSecurity(platform.session.defaultSession),
        "mainWindow.create": windowRuntime.createMainWindow,
      },
      atQuit: {
        "windowRuntime.clearDesktopTerminalBellAttention": windowRuntime.clearDesktopTerminalBellAttention,
      },
    } satisfies RuntimePart,
  };
}

/** Null for a file that is missing or holds no picture. */
function loadImage({ nativeImage }: Platform, path: string | null) {
  // `createFromPath` gives an empty image for a file it can't read and doesn't throw, which is why
  // the next line has to ask.
  const image = path === null ? null : nativeImage.createFromPath(path);
  // With a null path, `image?.isEmpty()` is undefined, so the null itself is returned. An empty
  // image is turned into null, and callers need to check for nothing else.
  return image?.isEmpty() ? null : image;
}
