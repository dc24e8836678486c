/*
 * Wires together the services that put remote ports on localhost: a forwarding manager, holds for
 * MCP callbacks, a coordinator for localhost owners, and local previews. They share one set of
 * functions for checking and opening local ports, and hand ports to each other through callbacks.
 * Changes in the coordinator or the previews go through the tray and daemon runtime, which
 * refreshes the tray and sends the state to the main window. Since the services refer to each
 * other, the order in which they are created matters.
 */
import { dirname } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { CODEX_BROWSER_CALLBACK_PORTS } from "../agent-auth/codex/codex-oauth-params.ts";
import {
  DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV,
  DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED,
} from "../embedded-ide/gateway/resolve-desktop-embedded-ide-gateway-port.ts";
import { resolveDesktopTrayIconPath } from "../foundation/app-assets.ts";
import { resolveDesktopAppName } from "../foundation/app-identity.ts";
import type { QuitSequence } from "../lifecycle/quit-sequence.ts";
import type { Platform } from "../platform/platform.ts";
import { createDesktopLocalhostPortListener } from "../ports/claims/create-desktop-localhost-port-listener.ts";
import { createLocalhostPortCheck } from "../ports/claims/create-localhost-port-check.ts";
import { createPortProbe } from "../ports/claims/create-port-probe.ts";
import { createLaunchdLocalhostPortListener } from "../ports/claims/launchd/create-launchd-localhost-port-listener.ts";
import { resolveDesktopPortProbePath } from "../ports/claims/resolve-desktop-port-probe-path.ts";
import { createDesktopLocalhostOwnerCoordinator } from "../ports/manager/create-desktop-localhost-owner-coordinator.ts";
import { createDesktopPortForwardManager } from "../ports/manager/create-desktop-port-forward-manager.ts";
import { createDesktopMcpCallbackHolds } from "../ports/mcp-holds/create-desktop-mcp-callback-holds.ts";
import { createDesktopLocalPreviewManager } from "../ports/previews/create-desktop-local-preview-manager.ts";
import { createDesktopPortForwardRuntimeAdapter } from "../ports/tunnel/create-desktop-port-forward-runtime-adapter.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import type { SettingsRuntime } from "../settings/settings-runtime.ts";
import type { SelectedAlias } from "../surfaces/selected-alias.ts";
import { createDesktopTray } from "../surfaces/tray.ts";
import type { MainWindowServices } from "../windows/main-window-services.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { Accounts } from "./create-accounts.ts";
import { createTrayAndDaemonRuntime } from "./create-tray-and-daemon-runtime.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface PortsDeps extends Pick<WindowAccess, "getWindowRuntime" | "sendMainWindowEvent"> {
  accounts: Pick<Accounts, "controlPlaneClient">;
  externalOpener: ExternalOpener;
  mainWindowServices: Pick<MainWindowServices, "ensureSettingsWindow">;
  platform: Pick<Platform, "app" | "Menu" | "nativeImage" | "Tray">;
  quit: Pick<QuitSequence, "requestAppQuit">;
  selectedAlias: Pick<SelectedAlias, "getSelectedAlias" | "setSelectedAlias">;
  settings: Pick<
    SettingsRuntime,
    | "getDesktopLocalhostOwners"
    | "getDesktopLocalPreviewPins"
    | "resolveCurrentDaemonSocketPath"
    | "saveDesktopLocalhostOwners"
    | "saveDesktopLocalPreviewPins"
  >;
  srcDir: string;
}

/** The ports of remote machines on this computer's localhost, and the tray that lists them. */
export function createPorts(deps: PortsDeps) {
  const { accounts, selectedAlias, sendMainWindowEvent, settings } = deps;
  const { app } = deps.platform;
  const { readStoredViewerUserId: readViewerUserId } = accounts.controlPlaneClient;
  const portDiscovery = createDesktopPortForwardRuntimeAdapter({ controlPlaneClient: accounts.controlPlaneClient });
  const { arch, platform, resourcesPath } = process;
  // The one path serves twice: the port probe uses it, and the launchd listener takes it as its
  // relay.
  const probePath = resolveDesktopPortProbePath({
    appDir: app.getAppPath(),
    arch,
    isPackaged: app.isPackaged,
    platform,
    resourcesPath,
  });
  const probePort = createPortProbe({ platform, probePath });
  // These ports go both to the port check and to the previews' reserved ports, so a change to the
  // list reaches both.
  const editorPorts = [DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_DEV, DESKTOP_EMBEDDED_IDE_GATEWAY_PORT_PACKAGED];
  // Shared by both forwarding managers, the callback holds and the previews, so that they judge
  // and open local ports by the same rules.
  const place = {
    checkLocalhostPort: createLocalhostPortCheck({
      editorPorts,
      platform,
      probePort,
      signInPorts: CODEX_BROWSER_CALLBACK_PORTS,
    }),
    listenOnLocalhostPort: createDesktopLocalhostPortListener({
      listenThroughLaunchd: createLaunchdLocalhostPortListener({ relayPath: probePath }),
      platform,
      probePort,
    }),
    openProxySocket: portDiscovery.openProxySocket,
    // Worked out at each call, so it follows the socket path that the settings give at that
    // moment. It is the folder of the socket: for /run/a/daemon.sock that is /run/a.
    resolveRuntimeDir: () => dirname(settings.resolveCurrentDaemonSocketPath()),
  };

  // Created before the callback holds, the coordinator and the previews, because all three take
  // functions or the manager itself from here.
  const forwardingManager = createDesktopPortForwardManager({
    ...place,
    // `previews` is a constant declared further down, so it may only be read inside a function
    // that runs later. Passing its method directly would throw a ReferenceError here. The same
    // holds for the other arrow functions that name `previews`.
    attachToLocalPreviewListener: (route) => previews.attachSelectedOrdinaryRoute(route),
    portDiscovery,
    // Waits on the same `start` that the ready step below calls, so `start` can be called more
    // than once.
    waitForLocalPreviewReady: () => previews.start(),
  });
  // The hand-over callback splits the request: the port and the listener become separate
  // arguments, and whatever is left goes along as the target.
  const mcpCallbackHolds = createDesktopMcpCallbackHolds({
    ...place,
    attachToLocalPreviewListener: (route) => previews.attachSignInRoute(route),
    handOverOrdinaryPort: ({ bindListener, localPort, ...target }) =>
      forwardingManager.handOverLocalPort(localPort, bindListener, target),
    readViewerUserId,
  });
  // Works with two managers: one that only discovers ports, made here and used nowhere else, and
  // the forwarding manager, which is also on the bridge. When the account changes, the coordinator
  // has all callback holds released through `onAccountChange`.
  const coordinator = createDesktopLocalhostOwnerCoordinator({
    discoveryManager: createDesktopPortForwardManager({ ...place, discoverOnly: true, portDiscovery }),
    forwardingManager,
    getStoredOwners: settings.getDesktopLocalhostOwners,
    onAccountChange: mcpCallbackHolds.releaseAll,
    readViewerUserId,
    saveStoredOwners: settings.saveDesktopLocalhostOwners,
  });
  // Has to come after the forwarding manager and the coordinator, whose methods are read here at
  // once. Editor and sign-in ports are both reserved, so that previews can treat them apart from
  // ordinary ports.
  const previews = createDesktopLocalPreviewManager({
    ...place,
    getPersistedPins: settings.getDesktopLocalPreviewPins,
    handOverOrdinaryPort: forwardingManager.handOverLocalPort,
    readViewerUserId,
    reservedPorts: [...editorPorts, ...CODEX_BROWSER_CALLBACK_PORTS],
    savePersistedPins: settings.saveDesktopLocalPreviewPins,
    setSuppressedRemotePorts: coordinator.setSuppressedRemotePorts,
  });
  // Gets functions for the ports and the selected alias, not their present values, so it can read
  // the current state whenever it is refreshed.
  const tray = createDesktopTray({
    appName: resolveDesktopAppName(app),
    getPorts: coordinator.getRoutedState,
    getSelectedAlias: selectedAlias.getSelectedAlias,
    iconPath: resolveDesktopTrayIconPath(deps),
    native: deps.platform,
    // The window runtime is looked up when the user opens the window, so the tray can be set up
    // without having one yet.
    onOpen: () => deps.getWindowRuntime().showMainWindow(),
    onOpenSettings: () => deps.mainWindowServices.ensureSettingsWindow(),
    onOpenUrl: (url) => deps.externalOpener.openValidatedExternalUrl(url, "tray-forward"),
    onQuit: () => deps.quit.requestAppQuit({ source: "tray-menu" }),
  });
  // Subscribes to the coordinator and the previews as soon as it is created. From then on their
  // changes refresh the tray and reach the main window, even before the ready step below has
  // created the tray.
  const trayAndDaemonRuntime = createTrayAndDaemonRuntime({
    desktopLocalhostOwnerCoordinator: coordinator,
    desktopLocalPreviewManager: previews,
    desktopPortForwardManager: forwardingManager,
    onSelectedPortStateChange: (state) => sendMainWindowEvent("desktop-forgebay:port-state-changed", state),
    selectedAlias,
    tray,
  });

  return {
    followSelectedAlias: trayAndDaemonRuntime.followSelectedAlias,
    /** Frees the local ports that the machines of a deleted project hold. */
    async forgetProject(projectFingerprint: string): Promise<void> {
      // Both releases start at once, and a failure in one doesn't stop the other. The caller gets
      // the rejection, so it has to decide whether to carry on.
      await Promise.all([coordinator.releaseProject(projectFingerprint), previews.removeProject(projectFingerprint)]);
    },
    handOverLocalPort: forwardingManager.handOverLocalPort,
    openProxySocket: portDiscovery.openProxySocket,
    setComputerAccessMenu: tray.setComputerAccessMenu,
    part: {
      bridge: {
        forwardedPorts: forwardingManager,
        localhostOwner: coordinator,
        localPreviews: previews,
        mcpCallbackHolds,
        selectedPorts: trayAndDaemonRuntime,
        tray,
      },
      whenReady: {
        "tray.create": () => {
          // Creates the tray and refreshes it straight away, so it shows the present ports without
          // waiting for a change.
          trayAndDaemonRuntime.createTray();
          // Returned so that whoever runs this step can wait for the previews to start, and learns
          // if that fails.
          return previews.start();
        },
      },
      atQuit: {
        "trayAndDaemonRuntime.prepareForQuit": trayAndDaemonRuntime.prepareForQuit,
        "desktopMcpCallbackHolds.releaseAll": mcpCallbackHolds.releaseAll,
      },
      onAuthChange: followAccount,
    } satisfies RuntimePart,
  };

  // Passes an account change on to the coordinator and the previews side by side. A failure is
  // logged here and not passed on, so this step resolves even if one of them couldn't follow the
  // account.
  async function followAccount(): Promise<void> {
    try {
      await Promise.all([coordinator.handleAuthChange(), previews.handleAuthChange()]);
    } catch (error) {
      console.error("[desktop-ports] localhost owner account sync failed", { error: errorMessage(error) });
    }
  }
}
