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

/** The state of all ports of the machine that the page shows. */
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

/** The machine whose ports stay on localhost, whichever machine the page shows. */
export const localhostOwner = {
  refreshLocalhostOwner: missing<(owner: DesktopLocalhostOwner) => Promise<boolean>>(NO_PORTS),
  setLocalhostOwner: missing<(owner: DesktopLocalhostOwner | null) => Promise<unknown>>(NO_PORTS),
};

/** Stable local addresses for a machine's ports. */
export const localPreviews = {
  disableSelected: missing<() => Promise<unknown>>(NO_PORTS),
  enableSelected: missing<() => Promise<unknown>>(NO_PORTS),
  removeExecutionInstance: answering<(executionInstanceId: string) => Promise<boolean>>(false),
  setSelectedRuntimeContext: answering<(context: DesktopLocalPreviewRuntimeContext | null) => unknown>(undefined),
  setSelectedWakeOnRequest: answering<(enabled: boolean) => unknown>(undefined),
};

/** Local ports reserved for the callback of an agent's sign-in to an MCP server, until the page navigates or closes. */
export const mcpCallbackHolds = {
  hold: missing<(request: unknown, owner: { sender: PlatformWebContents }) => Promise<McpCallbackHoldResult>>(NO_PORTS),
  release: missing<(holdId: string) => unknown>(NO_PORTS),
};
