import type { Socket } from "node:net";

export interface MachineTunnelTarget {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  /** Whether the connection may wake a sleeping machine. */
  allowWake?: boolean;
  wakeSource?: "desktop_local_preview" | null;
}

/** What a listener needs of the tunnels to machines. */
export interface MachineTunnels {
  openProxySocket(target: MachineTunnelTarget): Promise<{ ws: { close(): void } }>;
  bridgeExecSocketToLocalSocket(link: {
    execSocket: { close(): void };
    localSocket: Socket;
    remotePort: number;
  }): unknown;
}

/** Leads a local client to a machine's port. Fails when there is no way to the machine; the client is still there then. */
export async function joinMachinePort(
  { bridgeExecSocketToLocalSocket, openProxySocket }: MachineTunnels,
  { localSocket, remotePort, target }: { localSocket: Socket; remotePort: number; target: MachineTunnelTarget },
): Promise<void> {
  // What the client sends meanwhile waits for the tunnel.
  localSocket.pause();
  const { ws: execSocket } = await openProxySocket(target);
  if (localSocket.destroyed) {
    execSocket.close();
    return;
  }
  bridgeExecSocketToLocalSocket({ execSocket, localSocket, remotePort });
  localSocket.resume();
}
