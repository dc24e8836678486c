import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { DesktopLocalhostOwner } from "../../settings/desktop-settings.ts";
import type {
  DesktopLocalPreviewRuntimeContext,
  DesktopPortRuntimeContextOptions,
  McpCallbackHoldResult,
} from "../contract/forgebay.ts";
import type { SelectedPortState } from "../contract/port-state.ts";
import { answering, missing } from "./operation.ts";

const NO_PORTS = "Desktop port forwarding unavailable.";

/** The machine that the page shows: its ports, as one state. */
export const selectedPorts = {
  getSelectedPortState: missing<() => SelectedPortState>(NO_PORTS),
  setSelectedPortRuntimeContext:
    missing<(context: DesktopPortRuntimeContext | null, options: DesktopPortRuntimeContextOptions) => Promise<unknown>>(
      NO_PORTS,
    ),
};

/** The ports that are on this computer's localhost. */
export const forwardedPorts = {
  approveAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
  unpinAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
};

/** The machine that keeps localhost, whichever the page shows. */
export const localhostOwner = {
  refreshLocalhostOwner: missing<(owner: DesktopLocalhostOwner) => Promise<boolean>>(NO_PORTS),
  setLocalhostOwner: missing<(owner: DesktopLocalhostOwner | null) => Promise<unknown>>(NO_PORTS),
};

/** Addresses that stay the same. */
export const localPreviews = {
  disableSelected: missing<() => Promise<unknown>>(NO_PORTS),
  enableSelected: missing<() => Promise<unknown>>(NO_PORTS),
  removeExecutionInstance: answering<(executionInstanceId: string) => Promise<boolean>>(false),
  setSelectedRuntimeContext: answering<(context: DesktopLocalPreviewRuntimeContext | null) => unknown>(undefined),
  setSelectedWakeOnRequest: answering<(enabled: boolean) => unknown>(undefined),
};

/** Ports that wait for an agent's sign-in to call back. A hold ends with the page that asked for it. */
export const mcpCallbackHolds = {
  hold: missing<(request: unknown, owner: { sender: PlatformWebContents }) => Promise<McpCallbackHoldResult>>(NO_PORTS),
  release: missing<(holdId: string) => unknown>(NO_PORTS),
};
