import type { LocalPreviewSelectedState } from "../../bridge/contract/port-state.ts";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { buildLocalPreviewUrl, deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { getLocalPreviewPinKey } from "./local-preview-context.ts";

/** Whether this computer's port could be had, by route key. */
export type LocalPreviewRouteStatuses = ReadonlyMap<string, "local_port_in_use" | "ready">;

export function buildLocalPreviewSelectedState({
  executionInstanceId,
  pin,
  reportedPorts,
  routeStatuses,
}: {
  executionInstanceId: string | null;
  pin: LocalPreviewPin | undefined;
  /** Those that the machine has now. */
  reportedPorts: number[];
  routeStatuses: LocalPreviewRouteStatuses;
}): LocalPreviewSelectedState {
  if (!pin) return { executionInstanceId, enabled: false, hostname: null, wakeOnRequest: false, entries: [] };
  return {
    executionInstanceId,
    enabled: true,
    hostname: `${deriveLocalPreviewHostnameLabel(pin.executionInstanceId)}.localhost`,
    wakeOnRequest: pin.wakeOnRequest,
    entries: pin.ports.map((remotePort) => {
      const status = routeStatuses.get(getLocalPreviewRouteKey(pin, remotePort)) ?? "unavailable";
      return {
        remotePort,
        localUrl: buildLocalPreviewUrl({ executionInstanceId: pin.executionInstanceId, remotePort }),
        status: status === "ready" && !reportedPorts.includes(remotePort) ? "app_not_detected" : status,
        message: status === "local_port_in_use" ? `localhost:${remotePort} is in use by another local process.` : null,
      };
    }),
  };
}

export function getLocalPreviewRouteKey(pin: LocalPreviewPin, port: number): string {
  return `${getLocalPreviewPinKey(pin)}\0${port}`;
}
