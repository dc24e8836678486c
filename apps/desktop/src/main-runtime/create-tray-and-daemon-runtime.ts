import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopPortRuntimeContextOptions } from "../bridge/contract/forgebay.ts";
import type { SelectedPortState } from "../bridge/contract/port-state.ts";
import type { DesktopLocalhostOwnerCoordinator } from "../ports/manager/create-desktop-localhost-owner-coordinator.ts";
import type { DesktopPortForwardManager } from "../ports/manager/create-desktop-port-forward-manager.ts";
import type { DesktopLocalPreviewManager } from "../ports/previews/create-desktop-local-preview-manager.ts";
import type { SelectedAlias } from "../surfaces/selected-alias.ts";
import type { DesktopTray } from "../surfaces/tray.ts";

export interface TrayAndDaemonRuntimeDeps {
  desktopLocalhostOwnerCoordinator: DesktopLocalhostOwnerCoordinator;
  desktopLocalPreviewManager: DesktopLocalPreviewManager;
  desktopPortForwardManager: DesktopPortForwardManager;
  /** Called after every refresh, even if nothing has changed. */
  onSelectedPortStateChange(state: SelectedPortState): void;
  selectedAlias: Pick<SelectedAlias, "setSelectedAlias">;
  tray: DesktopTray;
}

/** Combines the state of the selected machine's ports, and shows it to the page and in the tray. */
export function createTrayAndDaemonRuntime({
  desktopLocalhostOwnerCoordinator: coordinator,
  desktopLocalPreviewManager: previews,
  desktopPortForwardManager: forwards,
  onSelectedPortStateChange,
  selectedAlias,
  tray,
}: TrayAndDaemonRuntimeDeps) {
  const subscriptions = [
    coordinator.subscribe((state) => {
      refreshPortSurfaces();
      logFailure(previews.setSelectedPortState(state));
      logFailure(previews.addRoutedPorts(coordinator.getRoutedState()));
    }),
    previews.subscribe(refreshPortSurfaces),
  ];

  return {
    createTray(): void {
      tray.create();
      refreshPortSurfaces();
    },
    getSelectedPortState,
    /** Call it when another machine's alias is shown. */
    followSelectedAlias(alias: string | null): void {
      forwards.setSelectedAlias(alias);
      refreshPortSurfaces();
    },
    prepareForQuit(): void {
      for (const unsubscribe of subscriptions) unsubscribe();
      coordinator.prepareForQuit();
      logFailure(previews.prepareForQuit());
    },
    setSelectedPortRuntimeContext(
      context: DesktopPortRuntimeContext | null,
      options: DesktopPortRuntimeContextOptions,
    ): Promise<void> {
      if (context?.primaryAlias) selectedAlias.setSelectedAlias(context.primaryAlias);
      return coordinator.setPortRuntimeContext(context, options);
    },
  };

  /**
   * The coordinator and the previews follow the selection separately, and may be at different machines for a moment.
   * Then the previews are left out, so that one machine's addresses don't show under another's ports.
   */
  function getSelectedPortState(): SelectedPortState {
    const ports = coordinator.getState();
    const localPreview = previews.getSelectedState();
    return localPreview.executionInstanceId === ports.executionInstanceId ? { ...ports, localPreview } : ports;
  }

  function refreshPortSurfaces(): void {
    tray.refresh();
    onSelectedPortStateChange(getSelectedPortState());
  }
}

function logFailure(work: Promise<unknown>): void {
  work.catch((error) => console.error("[desktop-ports] local previews failed", { error: errorMessage(error) }));
}
