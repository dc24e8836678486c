/*
 * Asks the backend once for a machine's control target and turns the answer into an address plus
 * two functions bound to that target. The grant scope is kept apart, known only to the function
 * that requests grants. Address and target are a snapshot: recovering wakes or repairs the same
 * machine but doesn't refresh them, so a replaced machine has to be resolved again.
 */
import type {
  ManagedDaemonControlGrant,
  ManagedDaemonControlGrantRequest,
  ManagedDaemonIdentity,
} from "@orvane/forgebay-core/machine-protocols/control-grant";
import { buildManagedDaemonDirectWebSocketUrl } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import type { DesktopControlPlaneClient } from "./control-plane-client.ts";
import { issueDesktopManagedDaemonControlGrant, type ManagedDaemonGrantIssuers } from "./managed-daemon-grant.ts";
import type { ManagedDaemonWakeSource } from "./recover-managed-daemon.ts";

/** How to reach a machine daemon's control listener and get in. Request it again for each connection attempt. */
export interface ManagedDaemonConnectInfo {
  provider: "e2b";
  wsUrl: string;
  target: ManagedDaemonIdentity;
  /** Requests a grant for one challenge of the daemon. */
  issueGrant(request: ManagedDaemonControlGrantRequest): Promise<ManagedDaemonControlGrant>;
  /** Returns once the backend has the machine running again. */
  recover(request: { requestId: string; allowWake: boolean; signal?: AbortSignal }): Promise<void>;
}

export async function resolveDesktopManagedDaemonConnectInfo({
  controlPlaneClient,
  instanceId,
  wakeSource = null,
}: {
  controlPlaneClient: ManagedDaemonGrantIssuers &
    Pick<DesktopControlPlaneClient, "fetchManagedDaemonControlTarget" | "recoverManagedDaemonControlTarget">;
  instanceId: string;
  wakeSource?: ManagedDaemonWakeSource | null;
}): Promise<ManagedDaemonConnectInfo> {
  // Splits the scope off, so the target that goes into the handshake holds the machine's identity
  // without it.
  const { grantScope, ...target } = await controlPlaneClient.fetchManagedDaemonControlTarget({ instanceId });
  return {
    provider: "e2b",
    wsUrl: buildDirectDaemonProxyWebSocketUrl(target),
    target,
    // The scope is checked here, at the first grant, so an unknown one doesn't make resolving
    // fail.
    issueGrant: (request) => issueDesktopManagedDaemonControlGrant({ controlPlaneClient, grantScope, request }),
    // Target and wake source follow the spread, so members of the request can't replace them.
    recover: (request) => controlPlaneClient.recoverManagedDaemonControlTarget({ ...request, target, wakeSource }),
  };
}

export function buildDirectDaemonProxyWebSocketUrl(
  target: Pick<ManagedDaemonIdentity, "provider" | "providerInstanceId">,
): string {
  const { provider, providerInstanceId } = target;
  return buildManagedDaemonDirectWebSocketUrl({ audience: "exec", provider, providerInstanceId, pathname: "/ws" });
}
