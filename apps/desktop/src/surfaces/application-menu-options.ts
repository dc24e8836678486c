import type { DesktopSelectedForgebayState } from "../bridge/contract/forgebay.ts";
import type { DesktopDebugLogCategory, DesktopDebugMenuItem } from "../bridge/contract/shell.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { DesktopUpdaterPhase } from "../updates/desktop-updater.ts";

export type ApplicationMenuOptions = ApplicationMenuState & ApplicationMenuActions;

/** What the menu shows at the moment. */
export interface ApplicationMenuState {
  appName: string;
  desktopDebugLogCategories: readonly DesktopDebugLogCategory[];
  desktopUpdaterPhase: DesktopUpdaterPhase;
  platform: NodeJS.Platform;
  rendererDebugMenuItems: readonly DesktopDebugMenuItem[];
  /** The selected machine as the client itself knows it, used until the page has described one. */
  selectedForgebayAlias: string | null;
  selectedForgebayState: SelectedForgebayMenuState;
  supportImpersonationState: { canImpersonate: boolean; isActive: boolean } | null;
  transcriptProvenanceDebugEnabled: boolean;
}

/**
 * What the items do. Without its action, an item is disabled, unless the action's comment says otherwise. The items to
 * reload and to zoom then do nothing.
 */
export interface ApplicationMenuActions {
  /** Without it there is no item about updates. */
  onCheckForUpdates?(): void;
  onConfigureAgents?(): void;
  onDeleteSelectedProject?(project: { alias: string }): void;
  onForceReloadWindow?(window: PlatformWindow | null): void;
  onNewProject?(): void;
  onOpenProjectSettings?(): void;
  onOpenSettings(): void;
  onOpenSupportImpersonation?(): void;
  /** Without it the menu has the platform's standard Quit item. */
  onQuit?(): void;
  onQuitAndInstallUpdate?(): void;
  onRebootSelectedForgebay?(target: MachineTarget): void;
  onReloadWindow?(window: PlatformWindow | null): void;
  onResetSelectedForgebay?(target: MachineTarget): void;
  onSetDesktopDebugLogCategoryEnabled?(category: DesktopDebugLogCategory, enabled: boolean): void;
  onSetTranscriptProvenanceDebugEnabled?(enabled: boolean): void;
  onShowWorkbench?(): void;
  onSignOut(): void;
  onToggleRendererDebugMenuItem?(id: string, checked: boolean): void;
  onZoomWindow?(direction: ZoomDirection): void;
}

export type ZoomDirection = "in" | "out" | "reset";

/** What the page said of the selected machine. */
export type SelectedForgebayMenuState = {
  [Field in keyof DesktopSelectedForgebayState]: DesktopSelectedForgebayState[Field] | null;
};

/** The machine to reset or reboot. `instanceId`, if known, names the exact instance. */
export interface MachineTarget {
  alias: string;
  instanceId?: string;
}
