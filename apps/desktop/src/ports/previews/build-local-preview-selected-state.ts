/*
 * Describes the selected machine's stable addresses from its pin, the obstacles of the last pass
 * and the ports that the machine reports. Without a pin the state is disabled and empty. With one,
 * each pinned port gets an entry, even if the machine doesn't report it now.
 */
import type { LocalPreviewRouteStatus, LocalPreviewSelectedState } from "../../bridge/contract/port-state.ts";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { buildLocalPreviewUrl, deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";
import { getLocalPreviewPinKey } from "./local-preview-context.ts";

/** Why each route's local port couldn't be claimed, by route key; null when it could. */
export type LocalPreviewObstacles = ReadonlyMap<string, string | null>;

export function buildLocalPreviewSelectedState({
  executionInstanceId,
  pin,
  reportedPorts,
  obstacles,
}: {
  executionInstanceId: string | null;
  pin: LocalPreviewPin | undefined;
  /** The ports that the machine has now. */
  reportedPorts: number[];
  obstacles: LocalPreviewObstacles;
}): LocalPreviewSelectedState {
  if (!pin) return { executionInstanceId, enabled: false, hostname: null, wakeOnRequest: false, entries: [] };
  return {
    executionInstanceId,
    enabled: true,
    hostname: `${deriveLocalPreviewHostnameLabel(pin.executionInstanceId)}.localhost`,
    wakeOnRequest: pin.wakeOnRequest,
    entries: pin.ports.map((remotePort) => {
      const obstacle = obstacles.get(getLocalPreviewRouteKey(pin, remotePort));
      return {
        remotePort,
        localUrl: buildLocalPreviewUrl({ executionInstanceId: pin.executionInstanceId, remotePort }),
        status: describeStatus(obstacle, reportedPorts.includes(remotePort)),
        message: obstacle ?? null,
      };
    }),
  };
}

/**
 * The obstacle counts first: a reported port with a message is still "local_port_in_use".
 * Undefined, unlike null, means that the map has no entry for the route yet.
 */
function describeStatus(obstacle: string | null | undefined, isReported: boolean): LocalPreviewRouteStatus {
  if (obstacle === undefined) return "unavailable";
  if (obstacle !== null) return "local_port_in_use";
  return isReported ? "ready" : "app_not_detected";
}

/**
 * The separator keeps keys apart: without it, pin key "a1" with port 23 and pin key "a" with port
 * 123 would both give "a123".
 */
export function getLocalPreviewRouteKey(pin: LocalPreviewPin, port: number): string {
  return `${getLocalPreviewPinKey(pin)}\0${port}`;
}
