import { join } from "node:path";
import type { Platform } from "../platform/platform.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { DesktopControlPlaneClient } from "../service-client/control-plane-client.ts";
import { createComputerAccessExecutor } from "./executor/create-computer-access-executor.ts";
import { createComputerAccessFiles } from "./files/create-computer-access-files.ts";
import { logLine } from "./log-line.ts";
import { buildComputerAccessMenu, type ComputerAccessMenu } from "./runtime/build-computer-access-menu.ts";
import { type CopyTransfersDeps, createCopyTransfers } from "./runtime/create-copy-transfers.ts";
import { createNotifications } from "./runtime/create-notifications.ts";
import { createDesktopComputerAccessService } from "./service/create-desktop-computer-access-service.ts";
import type { FetchImpl } from "./service/upload-output.ts";
import { createDesktopComputerAccessAllowlist } from "./stores/create-desktop-computer-access-allowlist.ts";
import { createDesktopComputerAccessState } from "./stores/create-desktop-computer-access-state.ts";
import { createComputerAccessWindows } from "./windows/create-computer-access-windows.ts";

export interface DesktopComputerAccessRuntimeDeps extends Pick<CopyTransfersDeps, "uploadFile"> {
  controlPlaneClient: Pick<
    DesktopControlPlaneClient,
    "callComputerAccess" | "readStoredViewerUserId" | "subscribeComputerRequests"
  >;
  fetchImpl: FetchImpl;
  getWindowRuntime(): {
    getMainWindow(): PlatformWindow | null;
    requestMainWindowEvent(
      channel: "desktop-shell:thread-ready-notification-activated",
      thread: { alias: string; clientThreadId: string },
    ): void;
    sendMainWindowEvent(channel: "desktop-computer-access:changed"): void;
    showMainWindow(): void;
  };
  openComputerAccessSettings(): void;
  platform: Pick<
    Platform,
    | "app"
    | "BrowserWindow"
    | "nativeTheme"
    | "Notification"
    | "powerMonitor"
    | "powerSaveBlocker"
    | "safeStorage"
    | "utilityProcess"
  >;
  setComputerAccessMenu(menu: ComputerAccessMenu | null): void;
  srcDir: string;
  systemPlatform?: NodeJS.Platform;
}

/** Creates the computer access service with its real dependencies. */
export function createDesktopComputerAccessRuntime(deps: DesktopComputerAccessRuntimeDeps) {
  const { controlPlaneClient, fetchImpl, getWindowRuntime, openComputerAccessSettings, setComputerAccessMenu } = deps;
  const { srcDir, systemPlatform = process.platform, uploadFile } = deps;
  const { app, BrowserWindow, nativeTheme, Notification, powerMonitor, powerSaveBlocker } = deps.platform;
  const { safeStorage, utilityProcess } = deps.platform;
  const isMac = systemPlatform === "darwin";
  const userDataPath = app.getPath("userData");
  const log = (message: string) => console.info(`[desktop-computer-access] ${message}`);
  const workerPath = join(srcDir, "..", "build", "desktop-computer-access-files.worker.cjs");
  /** The signed-in account's id; undefined until it has been read. */
  let userId: string | null | undefined;

  const service = createDesktopComputerAccessService({
    allowlist: createDesktopComputerAccessAllowlist({
      userDataPath,
      // Encrypted only on macOS, where a keychain protects the key.
      encryption: isMac ? { safeStorage, whenReady: () => app.whenReady() } : null,
      log,
    }),
    bounceDock: () => isMac && app.dock?.bounce("informational"),
    controlPlane: controlPlaneClient,
    executor: createComputerAccessExecutor({ log, powerSaveBlocker }),
    fetchImpl,
    files: createComputerAccessFiles({
      forkWorker: () => utilityProcess.fork(workerPath, [], { serviceName: "orvane computer access files" }),
      log,
      powerSaveBlocker,
      transfers: createCopyTransfers({ controlPlaneClient, uploadFile }),
      userDataPath,
    }),
    getAppVersion: () => app.getVersion(),
    log,
    notifications: createNotifications(Notification),
    onChange() {
      getWindowRuntime().sendMainWindowEvent("desktop-computer-access:changed");
      refreshMenu().catch((error: unknown) => log(logLine("menu_refresh_failed", { error })));
    },
    openThread: (thread) =>
      getWindowRuntime().requestMainWindowEvent("desktop-shell:thread-ready-notification-activated", thread),
    platform: systemPlatform,
    powerMonitor,
    state: createDesktopComputerAccessState({ userDataPath }),
    windows: createComputerAccessWindows({
      app,
      BrowserWindow,
      getParentWindow: () => getWindowRuntime().getMainWindow(),
      isDark: () => nativeTheme.shouldUseDarkColors,
      log,
      showParentWindow: () => getWindowRuntime().showMainWindow(),
    }),
  });

  return {
    service,
    async start(): Promise<void> {
      // A failure here does no harm: the service looks up the account itself, and retries.
      userId = await controlPlaneClient.readStoredViewerUserId().catch(() => undefined);
      await service.start();
    },
    stop: service.stop,
    /** Call it after every write to the stored sign-in. Most of them only renew a token, and change nothing here. */
    async handleAuthChange(): Promise<void> {
      const signedIn = await controlPlaneClient.readStoredViewerUserId();
      if (signedIn === userId) return;
      userId = signedIn;
      await service.reconnect();
    },
  };

  async function refreshMenu(): Promise<void> {
    const alwaysAllowCount = await service.getAlwaysAllowCount();
    setComputerAccessMenu(
      buildComputerAccessMenu({
        alwaysAllowCount,
        onAlwaysAllow: openComputerAccessSettings,
        onStop: service.stopRequest,
        // Only the person can click in the tray menu, so resuming needs no confirmation.
        onToggle: (isPaused) =>
          void service.setPaused(!isPaused).catch((error: unknown) => log(logLine("toggle_failed", { error }))),
        // Read last, since it may have changed while the count was looked up.
        state: service.getMenuState(),
      }),
    );
  }
}
