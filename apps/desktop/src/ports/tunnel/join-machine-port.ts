import type { Socket } from "node:net";
import { type BridgedExecSocket, bridgeExecSocketToLocalSocket } from "./bridge-exec-socket-to-local-socket.ts";
import type { DesktopProxySocketTarget } from "./create-desktop-port-forward-runtime-adapter.ts";

/** The way to the machines. */
export interface MachineTunnels {
  openProxySocket(target: DesktopProxySocketTarget): Promise<{ ws: BridgedExecSocket }>;
}

/** Leads a local client to a machine's port. Fails when there is no way to the machine; the client is still there then. */
export async function joinMachinePort(
  { openProxySocket }: MachineTunnels,
  { localSocket, remotePort, target }: { localSocket: Socket; remotePort: number; target: DesktopProxySocketTarget },
): Promise<void> {
  // What the client sends meanwhile waits for the tunnel.
  localSocket.pause();
  const { ws: execSocket } = await openProxySocket(target);
  const leave = () => execSocket.close();
  localSocket.once("close", leave);
  if (localSocket.destroyed) leave();
  await waitUntilOpen(execSocket);
  localSocket.off("close", leave);
  bridgeExecSocketToLocalSocket({ execSocket, localSocket, remotePort });
  localSocket.resume();
}

async function waitUntilOpen(tunnel: BridgedExecSocket): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const fail = () => reject(new Error("The machine can't be reached."));
  tunnel.addEventListener("open", () => resolve());
  tunnel.addEventListener("close", fail);
  if (tunnel.readyState === 1) resolve();
  else if (tunnel.readyState === 3) fail();
  await promise;
}
