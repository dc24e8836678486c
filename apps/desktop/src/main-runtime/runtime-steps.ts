/**
 * What the parts do once the platform is ready, in this order, whoever gives the step. Without the main window a failure
 * ends the start; behind it the client works, and goes on.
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

/** What they do when the client quits, in this order. The log names the steps so. */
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
