import type { Socket } from "node:net";

export interface MachineTunnelTarget {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  /** Whether the connection may wake a sleeping machine. */
  allowWake?: boolean;
  wakeSource?: "desktop_local_preview" | null;
}

export interface MachineTunnel {
  /** 1 while it is open. */
  readonly readyState: number;
  addEventListener(name: "open" | "close", listener: () => void): void;
  close(): void;
}

/** What a listener needs of the tunnels to machines. */
export interface MachineTunnels {
  openProxySocket(target: MachineTunnelTarget): Promise<{ ws: MachineTunnel }>;
  bridgeExecSocketToLocalSocket(link: { execSocket: MachineTunnel; localSocket: Socket; remotePort: number }): unknown;
}

/** Leads a local client to a machine's port. Fails when there is no way to the machine; the client is still there then. */
export async function joinMachinePort(
  { bridgeExecSocketToLocalSocket, openProxySocket }: MachineTunnels,
  { localSocket, remotePort, target }: { localSocket: Socket; remotePort: number; target: MachineTunnelTarget },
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

async function waitUntilOpen(tunnel: MachineTunnel): Promise<void> {
  if (tunnel.readyState === 1) return;
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const fail = () => reject(new Error("The machine can't be reached."));
  tunnel.addEventListener("open", resolve);
  tunnel.addEventListener("close", fail);
  if (tunnel.readyState > 1) fail();
  await promise;
}
