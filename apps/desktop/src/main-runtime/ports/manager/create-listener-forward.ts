import { once } from "node:events";
import type { Socket } from "node:net";
import type { PortLeaseHandle } from "../claims/acquire-port-lease.ts";
import type { LocalhostPortClaim } from "../claims/create-desktop-localhost-port-listener.ts";
import type { PortForward } from "../entries/port-entry.ts";
import type { ConnectionDrain } from "./create-connection-drain.ts";
import type { PortTimers } from "./port-timers.ts";

export const PORT_LEASE_REFRESH_MS = 2_000;

export interface ListenerForwardRequest {
  claim: LocalhostPortClaim;
  /** Of the claimed port. */
  lease: PortLeaseHandle;
  /** Joins a local connection to the machine's port. */
  connect(socket: Socket): Promise<void>;
  drain: ConnectionDrain;
  timers: PortTimers;
}

/** Serves a claimed port, until it is stopped. */
export function createListenerForward({
  claim: { localPort, relayed, server },
  connect,
  drain,
  lease,
  timers,
}: ListenerForwardRequest): PortForward {
  const sockets = new Set<Socket>();
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.on("error", () => socket.destroy()).on("close", () => sockets.delete(socket));
    socket.setNoDelay(true);
    connect(socket).catch(() => socket.destroy());
  });
  // Too many open files refuse one connection, and would end the client without a listener.
  server.on("error", () => {});
  const refreshing = timers.every(PORT_LEASE_REFRESH_MS, () => void lease.refresh().catch(() => {}));

  return {
    kind: "listener",
    localPort,
    relayed: relayed === true,
    async stop(drainMs) {
      refreshing.cancel();
      const closed = once(server, "close");
      server.close();
      if (drainMs > 0) drain.endAfter(sockets, drainMs);
      // Whoever takes the lease next must find the port free.
      await lease.release().catch(() => {});
      if (drainMs > 0) return;
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}
