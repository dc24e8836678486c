import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import type { ManagedDaemonAudience } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import {
  GLIMMET_DAEMON_SESSION_PORT,
  MANAGED_DAEMON_CONTROL_PORT,
} from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import { WebSocketServer } from "ws";
import type { Machine } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerFault, refuseUpgrade } from "../peer-server.ts";
import { type ControlFault, serveControlConnection } from "./control-connection.ts";
import type { ControlGrants } from "./control-grants.ts";
import { createMachinePrograms } from "./machine-programs.ts";

export type DaemonFault = PeerFault | ControlFault;

export interface MachineDaemons {
  readonly port: number;
  fail(fault: DaemonFault): Promise<void>;
  recover(): Promise<void>;
  dropConnections(): void;
  /** Where a machine's programs listen: each has a loopback address of its own, so that two can have the same port. */
  addressOf(machine: Pick<Machine, "instanceId">): string;
  close(): Promise<void>;
}

export interface MachineDaemonsOptions {
  tls: { key: string; cert: string };
  store: Store;
  grants: ControlGrants;
  onReady?(connection: { alias: string; audience: ManagedDaemonAudience }): void;
}

/** By port. */
const LISTENERS = new Map<number, { audience: ManagedDaemonAudience; path: string }>([
  [MANAGED_DAEMON_CONTROL_PORT, { audience: "exec", path: "/ws" }],
  [GLIMMET_DAEMON_SESSION_PORT, { audience: "session", path: "/.glimmet/ws/browser" }],
]);

/** The daemons of all machines behind one TLS listener; the host name tells which machine and which of its ports. */
export async function createMachineDaemons(options: MachineDaemonsOptions): Promise<MachineDaemons> {
  const { tls, store, grants, onReady } = options;
  const sockets = new WebSocketServer({ noServer: true });
  const programs = createMachinePrograms(addressOf);
  const knownMachines: string[] = [];
  let fault: DaemonFault | null = null;

  const server = await createPeerServer({
    tls,
    answer: (_request, response) => void response.writeHead(426).end(),
    upgrade,
  });

  return {
    port: server.port,
    async fail(next) {
      await server.recover();
      fault = next;
      if (!isControlFault(next)) await server.fail(next);
    },
    async recover() {
      fault = null;
      await server.recover();
    },
    dropConnections() {
      for (const socket of sockets.clients) socket.terminate();
    },
    addressOf,
    close: server.close,
  };

  function addressOf({ instanceId }: Pick<Machine, "instanceId">): string {
    if (!knownMachines.includes(instanceId)) knownMachines.push(instanceId);
    return `127.0.0.${2 + knownMachines.indexOf(instanceId)}`;
  }

  /** Hosts have the form port, hyphen, the provider's machine id, dot, domain. */
  function upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    const [, port, id] = /^(\d+)-([^.]+)\./.exec(request.headers.host ?? "") ?? [];
    const machine = store.model.machines.find(({ providerInstanceId }) => providerInstanceId === id);
    const listener = LISTENERS.get(Number(port));
    if (machine?.power !== "running") {
      connection.destroy();
    } else if (!listener) {
      refuseUpgrade(connection, 502);
    } else if (request.url !== listener.path) {
      refuseUpgrade(connection, 404);
    } else {
      sockets.handleUpgrade(request, connection, head, (socket) => {
        const { audience } = listener;
        const { instanceId, providerInstanceId, alias } = machine;
        serveControlConnection(socket, {
          identity: { audience, instanceId, provider: "e2b", providerInstanceId },
          grants,
          fault: () => (fault && isControlFault(fault) ? fault.kind : null),
          connect: audience === "exec" ? (target) => programs.connect(machine, target) : null,
          onReady: () => onReady?.({ alias, audience }),
        });
      });
    }
  }
}

function isControlFault(fault: DaemonFault): fault is ControlFault {
  return ["grants-unavailable", "wrong-identity", "wrong-confirmation"].includes(fault.kind);
}
