import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { EMBEDDED_IDE_SERVER_PORT } from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import type { DesktopEmbeddedIdeTarget } from "../../bridge/contract/embedded-ide.ts";
import { joinMachinePort, type MachineTunnels } from "../../ports/tunnel/join-machine-port.ts";
import { buildUpgradeRequestBytes } from "./build-forwarded-request.ts";
import { describeRequestPath } from "./describe-request-path.ts";
import {
  hasExpectedHost,
  isAuthorizedDesktopEmbeddedIdeRequest,
} from "./is-authorized-desktop-embedded-ide-request.ts";
import { openRelay } from "./open-relay.ts";
import { buildSocketRefusal, type Refusal, refuse } from "./refuse.ts";
import { type RelayOutcome, relayHttpRequest } from "./relay-http-request.ts";

export const DESKTOP_EMBEDDED_IDE_REMOTE_FAILURE_CODE = "remote_unavailable";
export const MAX_GATEWAY_CONNECTIONS = 128;

const MAX_REQUEST_HEADER_BYTES = 64 * 1024;
const REQUEST_HEADER_TIMEOUT_MS = 5_000;
const REQUEST_TIMEOUT_MS = 30_000;

export interface DesktopEmbeddedIdeGatewayOptions extends MachineTunnels, DesktopEmbeddedIdeTarget {
  /** The secret that every request must contain. */
  capability: string;
  /** 0 lets the system choose. */
  localPort: number;
  /** The folder of the socket through which the HTTP client reaches the tunnels. */
  runtimeDirectory?: string;
  log?: (event: string, details: object) => void;
}

export interface DesktopEmbeddedIdeGateway {
  readonly origin: string;
  readonly port: number;
  readonly target: DesktopEmbeddedIdeTarget;
  /** Resolves when the port is free again. */
  dispose(): Promise<void>;
}

/** The port is taken. */
export class DesktopEmbeddedIdeGatewayError extends CodedError<"local_port_in_use"> {
  override readonly name = "DesktopEmbeddedIdeGatewayError";
}

/** Opens a local port to a machine's IDE, for requests that contain the capability. It doesn't wake the machine. */
export async function createDesktopEmbeddedIdeGateway({
  capability,
  localPort,
  log = () => {},
  openProxySocket,
  runtimeDirectory,
  ...target
}: DesktopEmbeddedIdeGatewayOptions): Promise<DesktopEmbeddedIdeGateway> {
  const sockets = new Set<Socket>();
  const errorCode = DESKTOP_EMBEDDED_IDE_REMOTE_FAILURE_CODE;
  let authority: string | null = null;
  let requestCount = 0;
  let connectionCount = 0;
  let isDisposed = false;

  const relay = await openRelay({
    maxConnections: MAX_GATEWAY_CONNECTIONS,
    onConnection: (socket) => void joinIde(socket),
    runtimeDirectory,
  });
  const server = createServer(
    {
      connectionsCheckingInterval: 1_000,
      headersTimeout: REQUEST_HEADER_TIMEOUT_MS,
      maxHeaderSize: MAX_REQUEST_HEADER_BYTES,
      requestTimeout: REQUEST_TIMEOUT_MS,
      // The gateway answers a request without a Host header itself.
      requireHostHeader: false,
    },
    handleHttpRequest,
  );
  server.maxConnections = MAX_GATEWAY_CONNECTIONS;
  server.on("connection", (socket) => {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
  });
  server.on("upgrade", (request, socket: Socket, head) => void handleUpgrade(request, socket, head));
  try {
    server.listen({ exclusive: true, host: "127.0.0.1", port: localPort });
    await once(server, "listening");
  } catch (error) {
    await dispose();
    if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    const message = `Embedded IDE loopback port ${localPort} is already in use.`;
    throw new DesktopEmbeddedIdeGatewayError(message, "local_port_in_use", { cause: error });
  }
  // Ignored: if a connection can't be accepted, for example for lack of file descriptors, only its client fails.
  server.on("error", () => {});
  // Other relay folders are left over from killed clients: only the gateway that holds the port uses one.
  await relay.removeOthers().catch(() => {});
  const { port } = server.address() as AddressInfo;
  authority = `127.0.0.1:${port}`;
  return { origin: `http://${authority}`, port, target, dispose };

  function findRefusal(request: IncomingMessage, { mayChangeThings }: { mayChangeThings: boolean }): Refusal | null {
    const { rawHeaders } = request;
    if (!hasExpectedHost({ authority, rawHeaders })) return "invalid_host";
    const isWelcome =
      !isDisposed &&
      isAuthorizedDesktopEmbeddedIdeRequest({ capability, request }) &&
      !(mayChangeThings && isOfOtherSite(request));
    return isWelcome ? null : "unauthorized";
  }

  /**
   * Whether the request comes from another site in a frame of the IDE's page. Such requests have the capability, too:
   * the browser only keeps that site from reading the answers.
   */
  function isOfOtherSite({ headers }: IncomingMessage): boolean {
    return headers.origin !== undefined && headers.origin !== `http://${authority}`;
  }

  function handleHttpRequest(request: IncomingMessage, response: ServerResponse): void {
    const { durationMs, ...entry } = startEntry(request.url);
    const refusal = findRefusal(request, { mayChangeThings: !["GET", "HEAD"].includes(request.method!) });
    if (refusal) {
      log("request", { status: refusal, ...entry });
      refuse(response, refusal);
      return;
    }
    log("request", { status: "start", method: request.method, ...entry });
    const onEnd = (status: RelayOutcome) => {
      const failure = typeof status === "string" && { errorCode };
      log("response", { status, durationMs: durationMs(), ...failure, ...entry });
    };
    relayHttpRequest({ ...relay, onEnd, request, response });
  }

  async function handleUpgrade(request: IncomingMessage, socket: Socket, head: Buffer): Promise<void> {
    socket.on("error", () => socket.destroy());
    const { durationMs: _, ...entry } = startEntry(request.url);
    const refusal = findRefusal(request, { mayChangeThings: true });
    log("upgrade", { status: refusal ?? "start", ...entry });
    if (refusal) {
      socket.end(buildSocketRefusal(refusal), () => socket.destroy());
      return;
    }
    socket.pause();
    socket.unshift(Buffer.concat([buildUpgradeRequestBytes(request), head]));
    const isConnected = await joinIde(socket, buildSocketRefusal("unavailable"));
    log("upgrade", isConnected ? { status: "connected", ...entry } : { status: "unavailable", errorCode, ...entry });
  }

  /** Connects a socket to the IDE through a tunnel of its own. Resolves to false if the machine can't be reached. */
  function joinIde(localSocket: Socket, unreachableAnswer?: Buffer): Promise<boolean> {
    const { promise, resolve } = Promise.withResolvers<boolean>();
    const connectionId = `${Date.now()}-remote-${++connectionCount}`;
    const startedAt = Date.now();
    const tell = (status: string, details = {}) =>
      log("transport", { status, connectionId, durationMs: Date.now() - startedAt, ...details });
    const tunnels: MachineTunnels = {
      async openProxySocket(target) {
        const tunnel = await openProxySocket(target);
        tunnel.ws.addEventListener("error", () => localSocket.destroyed || tell("error", { errorCode }));
        return tunnel;
      },
    };
    void joinMachinePort(tunnels, {
      localSocket,
      remotePort: EMBEDDED_IDE_SERVER_PORT,
      target: { ...target, allowWake: false, wakeSource: null },
      unreachableAnswer,
      onConnected() {
        tell("connected");
        resolve(true);
      },
      onDisconnected() {
        tell("disconnected");
        resolve(false);
      },
    });
    return promise;
  }

  function startEntry(url: string | undefined) {
    const startedAt = Date.now();
    return {
      durationMs: () => Date.now() - startedAt,
      requestId: `${startedAt}-${++requestCount}`,
      path: describeRequestPath(url),
    };
  }

  async function dispose(): Promise<void> {
    if (isDisposed) return;
    isDisposed = true;
    const closed = new Promise((resolve) => server.close(resolve));
    for (const socket of sockets) socket.destroy();
    await Promise.all([closed, relay.close()]);
  }
}
