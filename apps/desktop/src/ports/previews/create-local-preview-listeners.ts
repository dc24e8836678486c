import { randomBytes } from "node:crypto";
import type { Socket } from "node:net";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { type ConnectionDrain, systemDrain } from "../claims/create-connection-drain.ts";
import { type LeasedListener, type LeasedListenerPlace, openLeasedListener } from "../claims/open-leased-listener.ts";
import { LOCAL_PREVIEW_LEASE_OWNER_KEY } from "../claims/port-lease-owners.ts";
import { createPortLeaseRecord, isOwnForward } from "../claims/port-lease-record.ts";
import { describePortRefusal } from "../entries/describe-port-refusal.ts";
import type { MachineTunnels } from "../tunnel/join-machine-port.ts";
import {
  type AttachedRoute,
  type OrdinaryRoute,
  refuseLocalPreviewConnection,
  routeLocalPreviewConnection,
} from "./route-local-preview-connection.ts";

const MAX_CONNECTIONS_PER_PORT = 128;

/** The machine behind each hostname label. */
export type LocalPreviewRoutes = ReadonlyMap<string, LocalPreviewPin>;

/** The use of plain localhost: the callback of a sign-in, which has priority, or a forward. */
export type PlainRouteUser = "sign-in" | "forward";

interface PortListener {
  routes: LocalPreviewRoutes;
  plainRoutes: Map<PlainRouteUser, AttachedRoute>;
  leased: LeasedListener;
}

export interface LocalPreviewListenersDeps extends MachineTunnels, LeasedListenerPlace {
  /** Called for a port that this client's own ordinary forward holds. */
  onHeldByOwnForward(port: number): void;
}

/** One listener for each local port, shared by all machines that have a stable address on it. */
export function createLocalPreviewListeners(deps: LocalPreviewListenersDeps) {
  const holderInstanceId = `desktop-local-preview-${randomBytes(8).toString("hex")}`;
  const listeners = new Map<number, PortListener>();
  /** Why ports can't be claimed, where that is known. */
  const refusals = new Map<number, string | null>();
  let isClosed = false;

  return {
    isServing: (port: number, hostnameLabel: string): boolean =>
      listeners.get(port)?.routes.has(hostnameLabel) === true,

    explainAbsence: (port: number): string =>
      refusals.get(port) ?? `localhost:${port} is in use by another local process.`,

    /** Opens and closes listeners until they serve these routes. False when a port can't be claimed now. */
    async serve(desired: ReadonlyMap<number, LocalPreviewRoutes>): Promise<boolean> {
      for (const [port, listener] of [...listeners]) {
        listener.routes = desired.get(port) ?? new Map();
        if (listener.routes.size > 0 || listener.plainRoutes.size > 0) continue;
        listeners.delete(port);
        await listener.leased.close(0);
      }
      let hasAll = true;
      for (const [port, routes] of desired) {
        if (!listeners.has(port) && !(await open(port, routes))) hasAll = false;
      }
      return hasAll;
    },

    /**
     * Forwards plain localhost on a port to this route. Returns a function that ends that, and gives open connections
     * the drain time to finish. Null when the port has no listener.
     */
    attach(
      port: number,
      user: PlainRouteUser,
      target: OrdinaryRoute,
      drain: ConnectionDrain = systemDrain,
    ): ((drainMs: number) => void) | null {
      const plainRoutes = listeners.get(port)?.plainRoutes;
      if (!plainRoutes) return null;
      const route = { ...target, sockets: new Set<Socket>() };
      plainRoutes.set(user, route);
      return (drainMs) => {
        // The route may have been replaced since.
        if (plainRoutes.get(user) === route) plainRoutes.delete(user);
        drain.endAfter(route.sockets, drainMs);
      };
    },

    /** From now on, new connections are refused. */
    refuseAll(): void {
      isClosed = true;
    },

    async closeAll(): Promise<void> {
      const open = [...listeners.values()];
      listeners.clear();
      await Promise.all(open.map(({ leased }) => leased.close(0)));
    },
  };

  async function open(port: number, routes: LocalPreviewRoutes): Promise<boolean> {
    let connections = 0;
    let target: Omit<OrdinaryRoute, "remotePort"> = [...routes.values()][0]!;
    try {
      const result = await openLeasedListener({
        ...deps,
        port,
        createRecord() {
          const listener = listeners.get(port);
          target = listener?.routes.values().next().value ?? findPlainRoute(port) ?? target;
          return createPortLeaseRecord({
            alias: target.alias,
            computeProvider: target.computeProvider,
            holder: "desktop",
            holderInstanceId,
            instanceId: target.executionInstanceId,
            localPort: port,
            ownerKey: LOCAL_PREVIEW_LEASE_OWNER_KEY,
            remotePort: port,
          });
        },
        onConnection(localSocket) {
          if (isClosed || connections >= MAX_CONNECTIONS_PER_PORT) {
            refuseLocalPreviewConnection(localSocket, "503 Service Unavailable", "Local preview busy.");
            return;
          }
          connections++;
          localSocket.once("close", () => connections--);
          accept(port, localSocket);
        },
      });
      if (result.kind === "listening") {
        listeners.set(port, { routes, plainRoutes: new Map(), leased: result.listener });
        return true;
      }
      refusals.delete(port);
      if (result.snapshot.record && isOwnForward(result.snapshot.record)) deps.onHeldByOwnForward(port);
    } catch (error) {
      refusals.set(port, describePortRefusal(error, port));
    }
    return false;
  }

  function findPlainRoute(port: number): AttachedRoute | null {
    const plainRoutes = listeners.get(port)?.plainRoutes;
    return plainRoutes?.get("sign-in") ?? plainRoutes?.get("forward") ?? null;
  }

  function accept(localPort: number, localSocket: Socket): void {
    routeLocalPreviewConnection(deps, {
      localSocket,
      localPort,
      ordinaryRoute: findPlainRoute(localPort),
      findPin: (label) => listeners.get(localPort)?.routes.get(label),
    });
  }
}
