import {
  type BridgedConnection,
  type BridgedExecSocket,
  bridgeExecSocketToLocalSocket,
} from "./bridge-exec-socket-to-local-socket.ts";
import type { DesktopProxySocketTarget } from "./create-desktop-port-forward-runtime-adapter.ts";

/** The way to the machines. */
export interface MachineTunnels {
  openProxySocket(target: DesktopProxySocketTarget): Promise<{ ws: BridgedExecSocket }>;
}

/** Leads a local client to a machine's port. */
export async function joinMachinePort(
  { openProxySocket }: MachineTunnels,
  { target, ...connection }: BridgedConnection & { target: DesktopProxySocketTarget },
): Promise<void> {
  const { localSocket } = connection;
  // What the client sends meanwhile waits for the bridge.
  localSocket.pause();
  try {
    const { ws: execSocket } = await openProxySocket(target);
    bridgeExecSocketToLocalSocket({ ...connection, execSocket });
    localSocket.resume();
  } catch {
    localSocket.destroy();
  }
}
