import type { Server, Socket } from "node:net";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { LOG_TAG } from "../log-tag.ts";
import { acquirePortLease, type PortLeaseHandle } from "./acquire-port-lease.ts";
import { type ConnectionDrain, systemDrain } from "./create-connection-drain.ts";
import type { LocalhostPortRequest } from "./create-desktop-localhost-port-listener.ts";
import type { CheckLocalhostPort } from "./create-localhost-port-check.ts";
import { RelayedServer } from "./launchd/relayed-server.ts";
import type { PortLeaseRecord } from "./port-lease-record.ts";
import { type PortTimers, systemPortTimers } from "./port-timers.ts";
import { type PortLeaseSnapshot, readPortLeaseSnapshot } from "./read-port-lease-snapshot.ts";

const PORT_LEASE_REFRESH_MS = 2_000;
export const PORT_LEASE_STALE_AFTER_MS = 10_000;

export interface LeasedListenerPlace {
  /** A cheap check, which fails for a port that can't be claimed now. */
  checkLocalhostPort: CheckLocalhostPort;
  /** Claims exactly this port of localhost. */
  listenOnLocalhostPort(request: LocalhostPortRequest): Promise<{ server: Server }>;
  /** The folder of `forgebayd.sock`, which Orvane's programs share. */
  resolveRuntimeDir(): string;
}

export interface LeasedListenerRequest extends LeasedListenerPlace, LocalhostPortRequest {
  /** What Orvane's other programs read about the port. Called again for each refresh. */
  createRecord(): PortLeaseRecord;
  onConnection(socket: Socket): void;
  /** Aborting makes the claim fail, but only until it begins to listen on the port. */
  signal?: AbortSignal;
  drain?: ConnectionDrain;
  timers?: PortTimers;
}

export interface LeasedListener {
  /** Whether launchd holds the port. */
  readonly relayed: boolean;
  /** Frees the port. Its connections may live on for the drain time, which can be `Infinity`. */
  close(drainMs: number): Promise<void>;
}

export type LeasedListenerResult =
  { kind: "listening"; listener: LeasedListener } | { kind: "occupied"; snapshot: PortLeaseSnapshot };

let isLeaseFailureLogged = false;

/** Takes a port's lease, then the port, and keeps both. Fails when the port can't be claimed. */
export async function openLeasedListener({
  checkLocalhostPort,
  createRecord,
  drain = systemDrain,
  listenOnLocalhostPort,
  namedByRule,
  onConnection,
  port,
  resolveRuntimeDir,
  signal,
  timers = systemPortTimers,
}: LeasedListenerRequest): Promise<LeasedListenerResult> {
  const snapshot = await lookAtPort(port, { checkLocalhostPort, resolveRuntimeDir });
  if (snapshot.kind === "active") return { kind: "occupied", snapshot };
  const result = await acquirePortLease({
    localPort: port,
    record: createRecord(),
    runtimeDir: resolveRuntimeDir(),
    staleAfterMs: PORT_LEASE_STALE_AFTER_MS,
  }).catch(reportLeaseFailure);
  if (result.kind === "occupied") return result;
  const lease = result.handle;
  let server: Server;
  try {
    signal?.throwIfAborted();
    ({ server } = await listenOnLocalhostPort({ namedByRule, port }));
  } catch (error) {
    await release(lease);
    throw error;
  }

  const sockets = new Set<Socket>();
  // Ignores connections that can't be accepted, as with too many open files: no others are affected.
  server.on("error", () => {});
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.setNoDelay(true);
    socket.on("error", () => socket.destroy()).on("close", () => sockets.delete(socket));
    onConnection(socket);
  });
  const refreshing = timers.every(PORT_LEASE_REFRESH_MS, () => {
    // Ignores failures: a program that has taken over the lease finds the port in use and gives up, so a later refresh
    // gets the lease back.
    lease.refresh(createRecord()).catch(() => {});
  });
  return { kind: "listening", listener: { close, relayed: server instanceof RelayedServer } };

  async function close(drainMs: number): Promise<void> {
    refreshing.cancel();
    server.close();
    drain.endAfter(sockets, drainMs);
    // Ends the launchd job first: the next holder of the lease must find the port free.
    if (server instanceof RelayedServer) await server.releaseJob();
    await release(lease);
  }
}

/** Reads the port's lease. If nobody holds the lease, rejects when the port itself can't be claimed now. */
export async function lookAtPort(
  port: number,
  { checkLocalhostPort, resolveRuntimeDir }: Omit<LeasedListenerPlace, "listenOnLocalhostPort">,
): Promise<PortLeaseSnapshot> {
  const place = { localPort: port, runtimeDir: resolveRuntimeDir(), staleAfterMs: PORT_LEASE_STALE_AFTER_MS };
  const snapshot = await readPortLeaseSnapshot(place).catch(reportLeaseFailure);
  if (snapshot.kind !== "active") await checkLocalhostPort(port);
  return snapshot;
}

/** Logs only the first failure, which repeats for every port and every second. */
function reportLeaseFailure(error: unknown): never {
  if (!isLeaseFailureLogged) console.error(LOG_TAG, "port lease failed", { error: errorMessage(error) });
  isLeaseFailureLogged = true;
  throw error;
}

/** Ignores failures: a lease that stays behind becomes stale by itself. */
async function release(lease: PortLeaseHandle): Promise<void> {
  await lease.release().catch(() => {});
}
