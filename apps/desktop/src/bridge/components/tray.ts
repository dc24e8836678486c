import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopLocalhostOwner } from "../../settings/desktop-settings.ts";
import type {
  DesktopLocalPreviewRuntimeContext,
  DesktopPortRuntimeContextOptions,
  DesktopPortState,
} from "../contract/forgebay.ts";
import { answering, missing } from "./operation.ts";

const NO_PORTS = "Desktop port forwarding unavailable.";

/** The tray and daemon runtime, the way to everything about ports. */
export const tray = {
  approveAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
  // The page asks for the ports, and says whose they are, at every selection: no failure of anyone's.
  getSelectedPortState: answering<() => DesktopPortState>({}),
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
    answering<
      (context: DesktopPortRuntimeContext | null, options: DesktopPortRuntimeContextOptions) => Promise<unknown>
    >(undefined),
  unpinAlternatePort: missing<(remotePort: number) => void>(NO_PORTS),
};
