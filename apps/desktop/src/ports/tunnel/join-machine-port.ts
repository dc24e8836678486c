import {
  type BridgedConnection,
  type BridgedExecSocket,
  bridgeExecSocketToLocalSocket,
} from "./bridge-exec-socket-to-local-socket.ts";
import type { DesktopProxySocketTarget } from "./create-desktop-port-forward-runtime-adapter.ts";

/** Opens tunnels to the machines. */
export interface MachineTunnels {
  openProxySocket(target: DesktopProxySocketTarget): Promise<{ ws: BridgedExecSocket }>;
}

/** Joins a local program's connection to a machine's port. */
export async function joinMachinePort(
  { openProxySocket }: MachineTunnels,
  { target, ...connection }: BridgedConnection & { target: DesktopProxySocketTarget },
): Promise<void> {
  const { localSocket } = connection;
  // Bytes that arrive meanwhile wait for the bridge.
  localSocket.pause();
  try {
    const { ws: execSocket } = await openProxySocket(target);
    bridgeExecSocketToLocalSocket({ ...connection, execSocket });
    localSocket.resume();
  } catch {
    localSocket.destroy();
  }
}
