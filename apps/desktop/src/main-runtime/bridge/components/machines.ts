import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { PlatformWebContents } from "../../../platform/web-contents.ts";
import type { DesktopLocalhostOwner } from "../../../settings/desktop-settings.ts";
import type {
  DesktopLocalPreviewRuntimeContext,
  DesktopPortRuntimeContextOptions,
  DesktopPortState,
  DesktopSelectedForgebayState,
  DestroyedDesktopProjectCleanupRequest,
  DestroyedDesktopProjectCleanupResult,
  McpCallbackHoldResult,
} from "../contract/forgebay.ts";
import type { SupportImpersonationMenuState } from "../contract/shell.ts";
import { answering, missing } from "./operation.ts";

/**
 * These calls return nothing, yet they throw here, so a caller that treats the menu as optional
 * has to catch the error or ask `isSupplied` first.
 */
const NO_MENU = "Desktop application menu unavailable.";

/** What the application menu knows of the page. */
export const applicationMenu = {
  syncSelectedForgebayMenuAlias: missing<(alias: string) => void>(NO_MENU),
  updateSelectedForgebayMenuState: missing<(state: DesktopSelectedForgebayState | null) => void>(NO_MENU),
  updateSupportImpersonationMenuState: missing<(state: SupportImpersonationMenuState | null) => void>(NO_MENU),
};

/**
 * Shared by the tray and the callback holds. `setAttentionCount` has a text of its own, because a
 * count isn't about ports.
 */
const NO_PORTS = "Desktop port forwarding unavailable.";

/** The tray and daemon runtime, the way to everything about ports. */
export const tray = {
  approveAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
  getSelectedPortState: missing<() => DesktopPortState>(NO_PORTS),
  refreshLocalhostOwner: missing<(owner: DesktopLocalhostOwner) => Promise<boolean>>(NO_PORTS),
  removeLocalPreviewExecutionInstance: answering<(executionInstanceId: string) => Promise<boolean>>(false),
  setAttentionCount: missing<(count: number) => void>("Desktop tray unavailable."),
  setLocalhostOwner: missing<(owner: DesktopLocalhostOwner | null) => Promise<unknown>>(NO_PORTS),
  setLocalPreviewEnabled: missing<(enabled: boolean) => Promise<unknown>>(NO_PORTS),
  setLocalPreviewWakeOnRequest: answering<(enabled: boolean) => unknown>(undefined),
  setSelectedAlias: missing<(alias: string) => void>(NO_PORTS),
  setSelectedLocalPreviewRuntimeContext:
    answering<(context: DesktopLocalPreviewRuntimeContext | null) => unknown>(undefined),
  setSelectedPortRuntimeContext:
    missing<(context: DesktopPortRuntimeContext | null, options: DesktopPortRuntimeContextOptions) => Promise<unknown>>(
      NO_PORTS,
    ),
  unpinAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
};

/** Ports that wait for an agent's sign-in to call back. A hold ends with the page that asked for it. */
export const mcpCallbackHolds = {
  hold: missing<(request: unknown, owner: { sender: PlatformWebContents }) => Promise<McpCallbackHoldResult>>(NO_PORTS),
  release: missing<(holdId: string) => unknown>(NO_PORTS),
};

export const destroyedProjects = {
  cleanupDestroyedDesktopProject: missing<
    (request: DestroyedDesktopProjectCleanupRequest) => Promise<DestroyedDesktopProjectCleanupResult>
  >("Desktop destroyed project cleanup unavailable."),
};
