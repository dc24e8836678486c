import { randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { type WebSocket, WebSocketServer } from "ws";
import type { Machine } from "../model/model.ts";
import type { Store } from "../model/store.ts";
import { parseMessage } from "../parse-message.ts";
import { createPeerServer, type PeerFault } from "../peer-server.ts";
import type { ControlGrants, GrantSubject } from "./control-grants.ts";
import { createMachinePrograms } from "./machine-programs.ts";
import { createTcpTunnels, type Frame } from "./tcp-tunnels.ts";

export type DaemonFault =
  | PeerFault
  /** Refuses the first frame, as daemons from before grants do. */
  | { kind: "grants-unavailable" }
  /** Claims to be another machine. */
  | { kind: "wrong-identity" }
  /** Answers a good grant with a confirmation that the backend did not predict. */
  | { kind: "wrong-confirmation" };

export interface MachineDaemons {
  readonly port: number;
  fail(fault: DaemonFault): Promise<void>;
  recover(): Promise<void>;
  dropConnections(): void;
  close(): Promise<void>;
}

export interface MachineDaemonsOptions {
  tls: { key: string; cert: string };
  store: Store;
  grants: ControlGrants;
  /** Challenge version; older daemons send 1. */
  version?: 1 | 2;
  onReady?(connection: { alias: string; audience: GrantSubject["audience"] }): void;
}

const SESSION_PORT = "8788";
const CAPABILITIES = [
  "tty_session_id_attach_or_create",
  "remote_browser",
  "codex_tui_remote_renderer_v1",
  "native_agent_image_batch_upload_v1",
];

/** The daemons of all machines behind one TLS listener; the host name tells which machine and which of its ports. */
export async function createMachineDaemons(options: MachineDaemonsOptions): Promise<MachineDaemons> {
  const { tls, store, grants, version = 2, onReady } = options;
  const sockets = new WebSocketServer({ noServer: true });
  const programs = createMachinePrograms();
  let fault: DaemonFault | null = null;

  const server = await createPeerServer({
    tls,
    answer: (_request, response) => void response.writeHead(426).end(),
    upgrade(request, socket, head) {
      const target = findTarget(request);
      if (target?.machine.power !== "running") socket.destroy();
      else
        sockets.handleUpgrade(request, socket, head, (webSocket) => serve(webSocket, target.machine, target.audience));
    },
  });

  return {
    port: server.port,
    async fail(next) {
      await server.recover();
      fault = next;
      if (isPeerFault(next)) await server.fail(next);
    },
    async recover() {
      fault = null;
      await server.recover();
    },
    dropConnections() {
      for (const socket of sockets.clients) socket.terminate();
    },
    close: server.close,
  };

  /** Hosts have the form port, hyphen, the provider's machine id, dot, domain. */
  function findTarget(request: IncomingMessage): { machine: Machine; audience: GrantSubject["audience"] } | null {
    const [, port, id] = /^(\d+)-([^.]+)\./.exec(request.headers.host ?? "") ?? [];
    const machine = store.model.machines.find(({ providerInstanceId }) => providerInstanceId === id);
    return machine ? { machine, audience: port === SESSION_PORT ? "session" : "exec" } : null;
  }

  function serve(socket: WebSocket, machine: Machine, audience: GrantSubject["audience"]): void {
    const send = (frame: object) => socket.readyState === socket.OPEN && socket.send(JSON.stringify(frame));
    const { instanceId, providerInstanceId } = machine;
    const subject = { audience, instanceId, providerInstanceId, challenge: randomBytes(32).toString("base64url") };
    const tunnels = createTcpTunnels({ send, connect: (port) => programs.connect(machine, port) });
    let stage: "init" | "grant" | "ready" = "init";

    socket.on("error", () => socket.terminate());
    socket.on("close", () => tunnels.close());
    socket.on("message", (data) => {
      const frame: Frame | null = parseMessage(data);
      if (!frame) socket.close(1003);
      else if (frame.type === "ping") send({ type: "pong" });
      else if (stage === "ready") tunnels.receive(frame);
      else if (stage === "init") receiveInit(frame);
      else receiveGrant(frame);
    });

    function receiveInit(frame: Frame): void {
      const refusal =
        frame.type !== "control_auth_init" || frame.version !== 1
          ? "invalid_auth_init"
          : fault?.kind === "grants-unavailable" && "grant_auth_unavailable";
      if (refusal) {
        refuse(refusal);
        return;
      }
      stage = "grant";
      const identity = { audience, instanceId, provider: "e2b", providerInstanceId };
      if (fault?.kind === "wrong-identity") identity.instanceId = "inst-someone-else";
      send({ type: "control_auth_challenge", version, ...identity, challenge: subject.challenge });
    }

    function receiveGrant(frame: Frame): void {
      const grant = frame.type === "control_auth_grant" && typeof frame.grant === "string" ? frame.grant : "";
      const confirmation = grants.accept(subject, version, grant);
      if (confirmation === null) {
        refuse("forbidden");
        return;
      }
      stage = "ready";
      onReady?.({ alias: machine.alias, audience });
      send({
        type: "control_ready",
        protocolVersion: 1,
        capabilities: CAPABILITIES,
        authConfirmation: fault?.kind === "wrong-confirmation" ? randomBytes(32).toString("base64url") : confirmation,
        ...(audience === "session" ? { browserPasskeyBroker: true } : {}),
      });
    }

    function refuse(code: string): void {
      send({ type: "error", code, message: `Connection refused: ${code}.` });
      socket.close();
    }
  }
}

function isPeerFault(fault: DaemonFault): fault is PeerFault {
  return !["grants-unavailable", "wrong-identity", "wrong-confirmation"].includes(fault.kind);
}
