import type { DesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import {
  type ManagedDaemonConnectInfo,
  resolveDesktopManagedDaemonConnectInfo,
} from "../../service-client/managed-daemon-connect-info.ts";
import type { ManagedDaemonWakeSource } from "../../service-client/recover-managed-daemon.ts";
import { DirectDaemonProxyExecSocket } from "./direct-daemon-proxy-exec-socket.ts";

export interface DesktopProxySocketTarget {
  alias: string;
  computeProvider: string | null;
  executionInstanceId: string;
  /** Whether the connection may wake a sleeping machine. */
  allowWake?: boolean;
  wakeSource?: ManagedDaemonWakeSource | null;
}

export interface DesktopProxySocket {
  /** Already connecting. */
  ws: DirectDaemonProxyExecSocket;
  path: "/ws";
  provider: "e2b";
}

/** Everything that the forwarded ports use of the service and the machines. */
export interface DesktopPortForwardRuntimeAdapter
  extends Pick<DesktopControlPlaneClient, "subscribeInstancePorts" | "subscribeToConnectionState"> {
  openProxySocket(target: DesktopProxySocketTarget): Promise<DesktopProxySocket>;
}

export function createDesktopPortForwardRuntimeAdapter({
  controlPlaneClient,
}: {
  controlPlaneClient: DesktopControlPlaneClient;
}): DesktopPortForwardRuntimeAdapter {
  /** Lookups under way, which simultaneous connections share: a browser opens many for one page. */
  const lookups = new Map<string, Promise<ManagedDaemonConnectInfo>>();

  return {
    subscribeInstancePorts: (request) => controlPlaneClient.subscribeInstancePorts(request),
    subscribeToConnectionState: (request) => controlPlaneClient.subscribeToConnectionState(request),
    async openProxySocket({ alias, allowWake, computeProvider, executionInstanceId, wakeSource = null }) {
      if (computeProvider !== "e2b") {
        throw new Error(`Unsupported compute provider for desktop port forwarding: ${computeProvider}`);
      }
      // Only `true` itself counts, since the target may come from a file or a page.
      const mayWake = allowWake === true;
      const lookUp = () => resolveConnectInfo(executionInstanceId, mayWake ? wakeSource : null);
      const ws = new DirectDaemonProxyExecSocket(lookUp, alias, executionInstanceId, mayWake);
      return { ws, path: "/ws", provider: computeProvider };
    },
  };

  function resolveConnectInfo(
    instanceId: string,
    wakeSource: ManagedDaemonWakeSource | null,
  ): Promise<ManagedDaemonConnectInfo> {
    const key = JSON.stringify([instanceId, wakeSource]);
    let lookup = lookups.get(key);
    if (!lookup) {
      lookup = resolveDesktopManagedDaemonConnectInfo({ controlPlaneClient, instanceId, wakeSource }).finally(() =>
        lookups.delete(key),
      );
      lookups.set(key, lookup);
    }
    return lookup;
  }
}
