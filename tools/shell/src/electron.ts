/*
 * Assembles the client's `electron` module from a browser, an app and the system services, and
 * hands the same objects to `outside`. The browser comes first, then the app that closes its
 * windows, then the menus that act on both. Events for the app run through one emitter, which the
 * browser's host fills and `createApp` receives. `launchBrowser` is a separate, later step: it
 * claims the profile folder and then launches the browser.
 */
import { EventEmitter } from "node:events";
import { join } from "node:path";
import type { Platform } from "../../../apps/desktop/src/platform/platform.ts";
import { claimProfile } from "./app/claim-profile.ts";
import { selectChromiumSwitches } from "./app/command-line.ts";
import { createApp } from "./app/create-app.ts";
import type { AppManifest } from "./app-manifest.ts";
import type { Browser } from "./browser/browser.ts";
import type { BrowserHost } from "./browser/browser-host.ts";
import type { LaunchArguments } from "./launch-arguments.ts";
import { createClipboard } from "./system/clipboard.ts";
import { createDialogs } from "./system/dialogs.ts";
import { createJsonFile } from "./system/json-file.ts";
import { createMenus } from "./system/menu.ts";
import { createMenuRoleActions } from "./system/menu-role-actions.ts";
import { nativeImage } from "./system/native-image.ts";
import { createTheme } from "./system/native-theme.ts";
import { createNotifications } from "./system/notifications.ts";
import { createPasskeys } from "./system/passkeys.ts";
import { createPower } from "./system/power.ts";
import { createSafeStorage } from "./system/safe-storage.ts";
import { createScreens } from "./system/screen.ts";
import { createSystemShell } from "./system/system-shell.ts";
import { createTrays } from "./system/tray.ts";
import { utilityProcess } from "./system/utility-process.ts";

export interface ElectronInput {
  launch: LaunchArguments;
  manifest: AppManifest;
  /**
   * A factory instead of a finished browser, because its host is made of parts that
   * `createElectron` creates itself.
   */
  createBrowser(host: BrowserHost): Browser;
  /** A command that gets every link that the client opens. */
  browserCommand?: string;
  /** Lets every user of this computer drive the pages. */
  allowDebuggers?: boolean;
}

/** The client's `electron` module, and `outside`, by which the person and the system act on the client. */
export function createElectron({
  launch,
  manifest,
  createBrowser,
  browserCommand,
  allowDebuggers = false,
}: ElectronInput) {
  const events = new EventEmitter();
  // Shared by `launchBrowser`, which sets it, and `closeBrowser`, which skips a browser that was
  // never told to launch.
  let launched = false;
  const clipboard = createClipboard();
  const screens = createScreens();
  // `app` and `menus` are constants declared further down, so the host may name them only inside
  // functions that run later. Used while `createBrowser` is still running, they would throw a
  // ReferenceError. `clipboard` and `screens` are passed by value and have to exist before this
  // call.
  const browser = createBrowser({
    emitApp(event, ...args) {
      if (event === "window-all-closed") app.windowAllClosed();
      else events.emit(event, ...args);
    },
    onForeignLink: (url) => app.openUrl(url),
    takeKeys: (keys) => void menus.pressKeys(keys),
    createImage: nativeImage.createFromBuffer,
    displayAt: screens.screen.getDisplayMatching,
    clipboard,
    passkeys: createPasskeys(() => join(app.api.getPath("userData"), "passkeys.json")),
    zoomFactors: createJsonFile(() => join(app.api.getPath("userData"), "zoom.json"), {}),
    browserLost(cause) {
      console.error(`Chromium has ended (${cause}), and ${app.api.getName()} can't go on without it.`);
      app.api.exit(1);
    },
  });
  const app = createApp({
    events,
    launch,
    manifest,
    windows: {
      closeAll: browser.closeAllWindows,
      destroyAll() {
        // A destroyed window takes its child windows with it, so some may be gone already.
        for (const window of browser.BrowserWindow.getAllWindows()) if (!window.isDestroyed()) window.destroy();
      },
    },
    // `report` handles the rejection here, since an unhandled one would end the Node.js process by
    // default.
    openDebuggingPort: (port) => browser.openDebuggingPort(port).catch(report),
    closeBrowser: async () => {
      if (launched) await browser.close();
    },
  });
  // Reads `app.api.quit` and the browser's functions at once, so both objects must exist by now.
  // The focused window and page are passed as functions, not as results, because the focus changes
  // while the client runs.
  const menus = createMenus({
    focusedWindow: browser.BrowserWindow.getFocusedWindow,
    actAs: createMenuRoleActions({
      quit: app.api.quit,
      focusedPage: browser.webContents.getFocusedWebContents,
      edit: (page, command) => browser.input.edit(page, command).catch(report),
    }),
  });
  const dialogs = createDialogs(() => app.api.getPath("downloads"));
  const notifications = createNotifications();
  const power = createPower();
  // This path is computed now and stays fixed, even if the `userData` folder is changed later. The
  // paths of `passkeys.json`, `zoom.json` and the downloads folder are passed as functions, which
  // ask for the folder whenever they are called.
  const safeStorage = createSafeStorage(join(app.api.getPath("userData"), "storage-key"));
  const systemShell = createSystemShell(browserCommand);
  const theme = createTheme(browser.setColorScheme);
  const trays = createTrays();

  // The client gets just the public part of each service, such as `clipboard.clipboard`.
  // `satisfies` checks the object against `Platform` but keeps its more exact inferred types for
  // callers.
  const electron = {
    app: app.api,
    BrowserWindow: browser.BrowserWindow,
    WebContentsView: browser.WebContentsView,
    clipboard: clipboard.clipboard,
    ClipboardItem: clipboard.ClipboardItem,
    dialog: dialogs.dialog,
    ipcMain: browser.ipcMain,
    Menu: menus.Menu,
    nativeImage,
    nativeTheme: theme.nativeTheme,
    net: browser.net,
    Notification: notifications.Notification,
    powerMonitor: power.powerMonitor,
    powerSaveBlocker: power.powerSaveBlocker,
    safeStorage: safeStorage.safeStorage,
    screen: screens.screen,
    session: browser.session,
    shell: systemShell.shell,
    systemPreferences: { askForMediaAccess: async () => true },
    Tray: trays.Tray,
    utilityProcess,
    webContents: browser.webContents,
  } satisfies Platform & { ClipboardItem: unknown };

  // `outside` holds the whole objects whose public parts are in `electron`, so both sides work on
  // the same state. The type `Outside` is derived from this literal and changes with it.
  return {
    electron,
    outside: {
      app,
      browser,
      clipboard,
      dialogs,
      menus,
      notifications,
      power,
      safeStorage,
      screens,
      systemShell,
      theme,
      trays,
    },
    async launchBrowser() {
      // Asks for the folder at launch, so a `userData` path that was changed before this call
      // counts.
      const profileDir = join(app.api.getPath("userData"), "Chromium");
      await claimProfile(profileDir, () => console.warn(`Waiting for another run to leave ${profileDir}`));
      // Set before the launch is awaited, so that closing while Chromium is still starting reaches
      // `browser.close()`. While the claim above is still waiting, closing skips it.
      launched = true;
      // "9222" becomes 9222, which allows debuggers even if `allowDebuggers` is false, and is
      // passed on as the port. 0 and NaN are both falsy: they allow nothing, and spreading them
      // below adds no property.
      const debuggingPort = Number(app.api.commandLine.getSwitchValue("remote-debugging-port"));
      await browser.launch({
        profileDir,
        switches: selectChromiumSwitches(launch.args),
        allowDebuggers: allowDebuggers || debuggingPort > 0,
        ...(debuggingPort && { debuggingPort }),
      });
    },
  };
}

/** Only logs the error: as in Electron, it isn't thrown into the client. */
function report(error: unknown): void {
  console.error(error);
}

/** The parts of the shell by which the person and the system act on the client. */
export type Outside = ReturnType<typeof createElectron>["outside"];
