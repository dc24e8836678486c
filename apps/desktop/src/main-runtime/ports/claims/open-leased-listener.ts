import type { Server, Socket } from "node:net";
import { acquirePortLease, type PortLeaseHandle } from "./acquire-port-lease.ts";
import type { PortLeaseRecord } from "./port-lease-record.ts";
import type { PortLeaseSnapshot } from "./read-port-lease-snapshot.ts";

const PORT_LEASE_REFRESH_MS = 2_000;
const PORT_LEASE_STALE_AFTER_MS = 10_000;

export interface LeasedListenerPlace {
  /** Claims exactly this port of localhost. */
  listenOnLocalhostPort(request: { port: number }): Promise<{ server: Server }>;
  /** The folder of the family daemon's socket. */
  resolveRuntimeDir(): string;
}

export interface LeasedListenerRequest extends LeasedListenerPlace {
  port: number;
  /** What the family's programs read about the port; asked anew at each refresh. */
  createRecord(): PortLeaseRecord;
  onConnection(socket: Socket): void;
  /** Gives the port up while it is being claimed. */
  signal?: AbortSignal;
}

export interface LeasedListener {
  /** The open connections. */
  readonly sockets: ReadonlySet<Socket>;
  /** Frees the port. Its connections may live on for the drain time. */
  close(drainMs: number): Promise<void>;
}

export type LeasedListenerResult =
  { kind: "listening"; listener: LeasedListener } | { kind: "occupied"; snapshot: PortLeaseSnapshot };

/** Takes a port's lease, then the port, and keeps both. Fails as the claim of the port does. */
export async function openLeasedListener({
  createRecord,
  listenOnLocalhostPort,
  onConnection,
  port,
  resolveRuntimeDir,
  signal,
}: LeasedListenerRequest): Promise<LeasedListenerResult> {
  const lease = await acquirePortLease({
    localPort: port,
    record: createRecord(),
    runtimeDir: resolveRuntimeDir(),
    staleAfterMs: PORT_LEASE_STALE_AFTER_MS,
  });
  if (lease.kind === "occupied") return lease;
  try {
    signal?.throwIfAborted();
    const { server } = await listenOnLocalhostPort({ port });
    return { kind: "listening", listener: keep(server, lease.handle, { createRecord, onConnection }) };
  } catch (error) {
    await release(lease.handle);
    throw error;
  }
}

function keep(
  server: Server,
  lease: PortLeaseHandle,
  { createRecord, onConnection }: Pick<LeasedListenerRequest, "createRecord" | "onConnection">,
): LeasedListener {
  const sockets = new Set<Socket>();
  // A connection that can't be accepted, as when files run out, is its client's loss alone.
  server.on("error", () => {});
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.setNoDelay(true);
    socket.on("error", () => socket.destroy()).on("close", () => sockets.delete(socket));
    onConnection(socket);
  });
  const refreshTimer = setInterval(() => {
    // One that others took over comes back when they find the port in use.
    lease.refresh(createRecord()).catch(() => {});
  }, PORT_LEASE_REFRESH_MS).unref();

  return {
    sockets,
    async close(drainMs) {
      clearInterval(refreshTimer);
      server.close();
      const destroyAll = () => {
        for (const socket of sockets) socket.destroy();
      };
      if (drainMs > 0) setTimeout(destroyAll, drainMs).unref();
      else destroyAll();
      // Only now, so that the next holder finds the port free.
      await release(lease);
    },
  };
}

/** A lease that stays behind gets stale by itself. */
async function release(lease: PortLeaseHandle): Promise<void> {
  await lease.release().catch(() => {});
}
