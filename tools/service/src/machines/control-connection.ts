import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import {
  buildManagedDaemonControlAuthInitMessage,
  MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES,
  MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES,
  MANAGED_DAEMON_CONTROL_AUTH_SIGNATURE_BYTES,
  MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY,
} from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { decodeBase64UrlExact } from "@orvane/forgebay-core/machine-protocols/encoding";
import {
  TTY_CONTROL_PROTOCOL_VERSION,
  TTY_CONTROL_REQUIRED_CAPABILITIES,
} from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import type { WebSocket } from "ws";
import { findMismatch } from "../find-mismatch.ts";
import { parseMessage } from "../parse-message.ts";
import type { ControlGrants, GrantSubject } from "./control-grants.ts";
import type { Frame } from "./tcp-tunnels.ts";

export type ControlFault =
  /** Refuses the first frame, like old daemons that know no grants. */
  | { kind: "grants-unavailable" }
  /** Claims to be another machine. */
  | { kind: "wrong-identity" }
  /** Answers a good grant with a confirmation that the backend did not predict. */
  | { kind: "wrong-confirmation" };

export interface ControlConnectionOptions {
  identity: Omit<GrantSubject, "challenge"> & { provider: "e2b" };
  grants: ControlGrants;
  fault(): ControlFault["kind"] | null;
  /** The services that get the client's frames after the handshake. */
  services: readonly ControlService[];
  capabilities: readonly string[];
  /** Extra members of the handshake: `init` in the client's first frame, `ready` in the final `control_ready`. */
  extras?: { init: object; ready: object };
  onReady(): void;
}

export interface ControlService {
  /** Returns false for a frame that is for another service. */
  receive(frame: Frame): boolean;
  close?(): void;
}

type Stage = { kind: "init" | "ready" } | { kind: "grant"; version: 1 | 2 };

/** The daemon's end of one connection. Its services get no frame before the client has shown the backend's grant. */
export function serveControlConnection(socket: WebSocket, options: ControlConnectionOptions): void {
  const { capabilities, extras, identity, grants, fault, onReady, services } = options;
  const challenge = randomBytes(MANAGED_DAEMON_CONTROL_AUTH_CHALLENGE_BYTES).toString("base64url");
  let stage: Stage = { kind: "init" };

  socket.on("error", () => socket.terminate());
  socket.on("close", () => {
    for (const service of services) service.close?.();
  });
  socket.on("message", (data) => {
    const frame = parseMessage(data);
    if (!frame) socket.close(1003);
    else if (stage.kind === "init") receiveInit(frame);
    else if (stage.kind === "grant") receiveGrant(frame, stage.version);
    else if (frame.type === "ping") send({ type: "pong" });
    else if (!services.some((service) => service.receive(frame))) {
      send({ type: "error", code: "unsupported", message: `The machine knows no "${frame.type}" here.` });
    }
  });

  function receiveInit(frame: Frame): void {
    if (!isInitMessage(frame, extras?.init)) {
      refuse("invalid_auth_init");
    } else if (fault() === "grants-unavailable") {
      refuse("grant_auth_unavailable");
    } else {
      const version = frame.capabilities.includes(MANAGED_DAEMON_CONTROL_AUTH_SIGNED_CAPABILITY) ? 2 : 1;
      stage = { kind: "grant", version };
      const shown = fault() === "wrong-identity" ? { ...identity, instanceId: "inst-someone-else" } : identity;
      send({ type: "control_auth_challenge", version, ...shown, challenge });
    }
  }

  function receiveGrant(frame: Frame, version: 1 | 2): void {
    const size = version === 2 ? MANAGED_DAEMON_CONTROL_AUTH_SIGNATURE_BYTES : MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES;
    const grant = (value: unknown) => decodeBase64UrlExact(value, size) !== null;
    const isGrant = findMismatch(frame, { type: "control_auth_grant", version, grant }) === null;
    const confirmation = isGrant ? grants.accept({ ...identity, challenge }, version, String(frame.grant)) : null;
    if (confirmation === null) {
      refuse("forbidden");
      return;
    }
    stage = { kind: "ready" };
    onReady();
    const forged = randomBytes(MANAGED_DAEMON_CONTROL_AUTH_MAC_BYTES).toString("base64url");
    send({
      type: "control_ready",
      protocolVersion: TTY_CONTROL_PROTOCOL_VERSION,
      capabilities,
      authConfirmation: fault() === "wrong-confirmation" ? forged : confirmation,
      ...extras?.ready,
    });
  }

  function refuse(code: string): void {
    send({ type: "error", code, message: `Connection refused: ${code}.` });
    socket.close();
  }

  function send(frame: object): void {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(frame));
  }
}

/** Whether the frame is exactly as clients build it. Daemons accept unknown capabilities, but no unknown members. */
function isInitMessage(frame: Frame, extras = {}): frame is { capabilities: string[] } {
  const { capabilities } = frame;
  if (!Array.isArray(capabilities) || !TTY_CONTROL_REQUIRED_CAPABILITIES.every((each) => capabilities.includes(each))) {
    return false;
  }
  try {
    return isDeepStrictEqual(frame, { ...buildManagedDaemonControlAuthInitMessage(capabilities), ...extras });
  } catch {
    return false;
  }
}
