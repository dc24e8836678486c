import type { Socket } from "node:net";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { buildPlainAnswer } from "../tunnel/build-plain-answer.ts";
import { joinMachinePort, type MachineTunnels } from "../tunnel/join-machine-port.ts";
import { inspectLocalPreviewHttpRequest } from "./inspect-local-preview-http-request.ts";

const REQUEST_HEADER_TIMEOUT_MS = 5_000;
/** A program that sends nothing for this long after it connects is waiting for the server to speak first. */
const SHARED_ROUTE_DECISION_TIMEOUT_MS = 100;
/** How long a refused program may take to read the response and close the connection. */
const LINGER_MS = 2_000;

const HTTP_METHOD_BEGINNING = /^[A-Z!#$%&'*+.^_`|~-]{1,32}$/;
const LOCALHOST_NAME_LINE = /\r\nhost:[^\r\n]*\.localhost(?::\d+)?[ \t]*\r\n/i;

/** Where connections to plain localhost go, on a port that stable local URLs use as well. */
export interface OrdinaryRoute {
  alias: string;
  computeProvider: "e2b";
  executionInstanceId: string;
  remotePort: number;
}

export interface AttachedRoute extends OrdinaryRoute {
  /** The route's open connections. */
  sockets: Set<Socket>;
}

export interface LocalPreviewConnection {
  localSocket: Socket;
  localPort: number;
  ordinaryRoute: AttachedRoute | null;
  findPin(hostnameLabel: string): LocalPreviewPin | undefined;
}

/** Forwards a connection to the machine that its first request names, or else by the ordinary route, if any. */
export function routeLocalPreviewConnection(
  tunnels: MachineTunnels,
  { findPin, localPort, localSocket, ordinaryRoute }: LocalPreviewConnection,
): void {
  let received = Buffer.alloc(0);
  let timer: NodeJS.Timeout | undefined;
  arm(ordinaryRoute ? SHARED_ROUTE_DECISION_TIMEOUT_MS : REQUEST_HEADER_TIMEOUT_MS);
  localSocket.on("data", receive).once("close", stop);

  function arm(ms: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (ordinaryRoute) forwardOrdinary(ordinaryRoute);
      else refuse("408 Request Timeout", "Local preview request timed out.");
    }, ms).unref();
  }

  function receive(chunk: Buffer): void {
    received = Buffer.concat([received, chunk]);
    if (ordinaryRoute) {
      if (!mayBeHttp(received)) {
        forwardOrdinary(ordinaryRoute);
        return;
      }
      arm(REQUEST_HEADER_TIMEOUT_MS);
    }
    const request = inspectLocalPreviewHttpRequest({
      bytes: received,
      localPort,
      allowOrdinaryAuthority: ordinaryRoute !== null,
    });
    if (request.kind === "incomplete") return;
    if (request.kind === "ready") {
      const pin = findPin(request.hostnameLabel);
      if (pin) forwardPreview(pin);
      else refuse("421 Misdirected Request", "Unknown local preview URL.");
    } else if (
      ordinaryRoute &&
      (request.kind === "ordinary" || !LOCALHOST_NAME_LINE.test(received.toString("latin1")))
    ) {
      forwardOrdinary(ordinaryRoute);
    } else {
      refuse("400 Bad Request", "Invalid local preview URL.");
    }
  }

  function forwardOrdinary({ remotePort, sockets, ...target }: AttachedRoute): void {
    sockets.add(localSocket);
    localSocket.once("close", () => sockets.delete(localSocket));
    forward({ remotePort, target });
  }

  function forwardPreview({ alias, computeProvider, executionInstanceId, wakeOnRequest }: LocalPreviewPin): void {
    const wakeSource = wakeOnRequest ? "desktop_local_preview" : null;
    const target = { alias, computeProvider, executionInstanceId, allowWake: wakeOnRequest, wakeSource } as const;
    const unreachableAnswer = buildPlainAnswer("503 Service Unavailable", "Local preview unavailable.");
    forward({ remotePort: localPort, target, unreachableAnswer });
  }

  function forward(connection: Omit<Parameters<typeof joinMachinePort>[1], "localSocket">): void {
    stop();
    localSocket.pause();
    if (received.length > 0) localSocket.unshift(received);
    void joinMachinePort(tunnels, { localSocket, ...connection });
  }

  function refuse(status: string, message: string): void {
    stop();
    refuseLocalPreviewConnection(localSocket, status, message);
  }

  function stop(): void {
    clearTimeout(timer);
    localSocket.off("data", receive).off("close", stop);
  }
}

export function refuseLocalPreviewConnection(localSocket: Socket, status: string, message: string): void {
  if (localSocket.destroyed) return;
  // Keeps reading: closing with unread bytes would reset the connection, and the answer would be lost.
  localSocket.resume().end(buildPlainAnswer(status, message));
  const timer = setTimeout(() => localSocket.destroy(), LINGER_MS).unref();
  localSocket.once("close", () => clearTimeout(timer));
}

function mayBeHttp(bytes: Buffer): boolean {
  const methodEnd = bytes.indexOf(" ");
  return HTTP_METHOD_BEGINNING.test(bytes.toString("latin1", 0, methodEnd < 0 ? bytes.length : methodEnd));
}
