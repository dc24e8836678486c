/*
 * Accepts WebSocket connections for all simulated machines on one port and hands each to the
 * control protocol with the services of its listener. `upgrade` finds the machine and the listener
 * by the host name, and `serve` picks the services by the listener's audience. Changes in the
 * store reach `dropSleepers`, which uses the `clients` map to end connections of machines that no
 * longer run. `fault` is shared state: `fail` and `recover` set it, and the control connections
 * read it through a callback.
 */
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import {
  CODEX_TUI_REMOTE_RENDERER_CAPABILITY,
  NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY,
} from "@orvane/forgebay-core/machine-protocols/control-capabilities";
import type { ManagedDaemonAudience } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import {
  GLIMMET_DAEMON_SESSION_PORT,
  MANAGED_DAEMON_CONTROL_PORT,
} from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import { type WebSocket, WebSocketServer } from "ws";
import type { Machine } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerFault, refuseUpgrade } from "../peer-server.ts";
import { createCodexTerminals } from "./codex/create-codex-terminals.ts";
import { createImageBatches } from "./codex/create-image-batches.ts";
import type { MachineCodex } from "./codex/create-machine-codex.ts";
import { type ControlFault, serveControlConnection } from "./control-connection.ts";
import type { ControlGrants } from "./control-grants.ts";
import { createPasskeyPrompts } from "./create-passkey-prompts.ts";
import { createMachineEditor } from "./editor/create-machine-editor.ts";
import { createMachinePrograms } from "./machine-programs.ts";
import { prepareProject } from "./prepare-project.ts";
import { createTcpTunnels } from "./tcp-tunnels.ts";

/**
 * A peer fault affects the listener itself, a control fault only the protocol inside its
 * connections. `isControlFault` tells them apart.
 */
export type DaemonFault = PeerFault | ControlFault;

export interface MachineDaemons {
  readonly port: number;
  /**
   * Replaces the current fault, so two never apply together.
   */
  fail(fault: DaemonFault): Promise<void>;
  recover(): Promise<void>;
  /**
   * Sets no fault, so clients can connect again at once.
   */
  dropConnections(): void;
  /** The loopback address of a machine's programs. Each machine has its own, so that two can have the same port. */
  addressOf(machine: Pick<Machine, "instanceId">): string;
  close(): Promise<void>;
}

export interface MachineDaemonsOptions {
  tls: { key: string; cert: string };
  store: Store;
  grants: ControlGrants;
  codex: MachineCodex;
  onReady?(connection: { alias: string; audience: ManagedDaemonAudience }): void;
}

/** The daemons' listeners, by port. */
const LISTENERS = new Map<number, { audience: ManagedDaemonAudience; path: string }>([
  [MANAGED_DAEMON_CONTROL_PORT, { audience: "exec", path: "/ws" }],
  [GLIMMET_DAEMON_SESSION_PORT, { audience: "session", path: "/.glimmet/ws/browser" }],
]);

/** The daemons of all machines behind one TLS listener; the host name tells which machine and which of its ports. */
export async function createMachineDaemons(options: MachineDaemonsOptions): Promise<MachineDaemons> {
  const { codex, tls, store, grants, onReady } = options;
  const sockets = new WebSocketServer({ noServer: true });
  const passkeyPrompts = createPasskeyPrompts(store);
  const editor = createMachineEditor({
    resolveProject: async (machine) => prepareProject(await codex.resolveDisk(machine), machine),
  });
  // `addressOf` reads `server`, which is assigned further down. Passing the function here is fine,
  // but calling it before the listener is up would throw.
  const programs = createMachinePrograms({ addressOf, editor });
  // A machine's index here becomes the last part of its address, so entries are only appended.
  // Removing or sorting them would move other machines to new addresses.
  const knownMachines: string[] = [];
  const clients = new Map<WebSocket, string>();
  let fault: DaemonFault | null = null;
  const stopWatching = store.watch(dropSleepers);

  const server = await createPeerServer({
    tls,
    // Plain HTTP requests get 426 (Upgrade Required), as there are only WebSockets here.
    answer: (_request, response) => void response.writeHead(426).end(),
    upgrade,
  });

  return {
    port: server.port,
    async fail(next) {
      // Lifts an earlier peer fault first. Otherwise a control fault set after a refusing listener
      // would never show, since no client could connect.
      await server.recover();
      fault = next;
      // A control fault needs no more than the variable: the listener keeps working.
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
    async close() {
      stopWatching();
      passkeyPrompts.close();
      await server.close();
    },
  };

  /** Ends agents' programs on machines that sleep or have `stopsAgents` set, and connections to sleeping machines. */
  function dropSleepers(): void {
    const awake = store.model.machines.filter(({ power }) => power === "running");
    // For example, if A and B run, B has `stopsAgents` and C sleeps, only A's agents survive. B's
    // connections stay open, while C's are terminated below.
    codex.stopAllBut(awake.filter(({ stopsAgents }) => !stopsAgents).map(({ instanceId }) => instanceId));
    // Agents that people start from now on keep running.
    for (const machine of awake) delete machine.stopsAgents;
    for (const [socket, id] of clients) if (!awake.some(({ instanceId }) => instanceId === id)) socket.terminate();
  }

  // The result is spread into the options of `serveControlConnection`. Session connections get
  // only passkey prompts, and exec connections get tunnels, terminals and pictures, which share
  // the one socket.
  function serve(socket: WebSocket, machine: Machine, audience: ManagedDaemonAudience) {
    if (audience === "session") {
      return {
        services: [passkeyPrompts.serve(machine, (frame) => socket.send(JSON.stringify(frame)))],
        capabilities: [],
        extras: { init: { browserChannel: "passkey" }, ready: { browserPasskeyBroker: true } },
      };
    }
    return {
      services: [
        createTcpTunnels({ socket, connect: (port) => programs.connect(machine, port) }),
        createCodexTerminals({ codex, machine, socket, store }),
        createImageBatches({ resolveDisk: () => codex.resolveDisk(machine), socket }),
      ],
      capabilities: [CODEX_TUI_REMOTE_RENDERER_CAPABILITY, NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY],
    };
  }

  function addressOf({ instanceId }: Pick<Machine, "instanceId">): string {
    if (!knownMachines.includes(instanceId)) knownMachines.push(instanceId);
    // The service's port in the address keeps its machines apart from those of other services on this computer.
    return [127, server.port >> 8, server.port & 255, 2 + knownMachines.indexOf(instanceId)].join(".");
  }

  /** Hosts have the form port, hyphen, the provider's machine id, dot, domain. */
  function upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    // "32123-sbx-harbor-api.ports.example" gives port "32123" and id "sbx-harbor-api": the id may
    // contain hyphens and ends at the first dot. A missing or different host leaves both
    // undefined, so no listener matches.
    const [, port, id] = /^(\d+)-([^.]+)\./.exec(request.headers.host ?? "") ?? [];
    const machine = store.model.machines.find(({ providerInstanceId }) => providerInstanceId === id);
    const listener = LISTENERS.get(Number(port));
    // Comes before the checks of port and path, so a sleeping or unknown machine gives no HTTP
    // answer on any port.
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
        clients.set(socket, instanceId);
        // Keeps `clients` to open sockets, also after `dropSleepers` or `dropConnections` has
        // terminated one.
        socket.once("close", () => clients.delete(socket));
        serveControlConnection(socket, {
          identity: { audience, instanceId, provider: "e2b", providerInstanceId },
          grants,
          // A function rather than a value, so that it gives the fault at the time of the call and
          // not the one from when the client connected. Peer faults count as none here.
          fault: () => (fault && isControlFault(fault) ? fault.kind : null),
          ...serve(socket, machine, audience),
          onReady: () => onReady?.({ alias, audience }),
        });
      });
    }
  }
}

/**
 * The compiler doesn't compare this list with `ControlFault`. A new kind has to be added here too,
 * or `fail` would pass it to the listener as a peer fault.
 */
function isControlFault(fault: DaemonFault): fault is ControlFault {
  return ["grants-unavailable", "wrong-identity", "wrong-confirmation"].includes(fault.kind);
}
