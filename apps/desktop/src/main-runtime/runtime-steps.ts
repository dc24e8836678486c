/**
 * The steps that run once the platform is ready, in this order, whichever part they come from. If one throws before the
 * main window is created, the start fails. Later errors are only logged, and so are rejected promises at any time.
 */
export const READY_STEPS = [
  "authStorage.migrateLegacyFile",
  "computerAccess.start",
  "systemEvents.follow",
  "dockIcon.set",
  "protocolClient.register",
  "unreadBadge.apply",
  "sessionSecurity.configure",
  "bridge.register",
  "updater.start",
  "nativeTheme.follow",
  "applicationMenu.build",
  "mainWindow.create",
  "tray.create",
  "updater.broadcastState",
] as const;

/** The steps that run when the client quits, in this order. The log shows these names. */
export const QUIT_STEPS = [
  "desktopCodexTerminalService.closeAll",
  "desktop-updater.prepareForQuit",
  "windowRuntime.clearDesktopTerminalBellAttention",
  "notificationRuntime.clearThreadReadyNotifications",
  "trayAndDaemonRuntime.prepareForQuit",
  "desktopComputerAccessRuntime.stop",
  "desktopPasskeyBroker.dispose",
  "desktopMcpCallbackHolds.releaseAll",
  "desktopEmbeddedIdeManager.prepareForQuit",
  "desktopAgentAuth.cancelAll",
  "desktopAwsIdentityCenterOauth.close",
  "desktopGoogleCloudOauth.close",
  "desktopLocalPrepService.stopLocalWork",
  "desktopControlPlaneClient.close",
] as const;

export type ReadyStep = (typeof READY_STEPS)[number];
export type QuitStep = (typeof QUIT_STEPS)[number];
