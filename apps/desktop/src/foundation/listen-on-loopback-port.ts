import { once } from "node:events";
import { createServer as createTcpServer, type Server } from "node:net";
import { CodedError } from "@orvane/forgebay-core/coded-error";

export const MAX_PORT = 65_535;
export const MAX_LOOPBACK_PORT_SHIFT = 50;

export interface LoopbackListenRequest<Listener extends Server = Server> {
  /** 0 lets the system choose. */
  port: number;
  /** "canonical_only" accepts only `port` itself. By default, the next free port above it will do, too. */
  strategy?: "canonical_only";
  /** How many attempts may follow the first. */
  shiftLimit?: number;
  createServer?(): Listener;
  /** Resolves to true when the caller has freed the port and wants it tried again. */
  onRetryableConflict?(port: number): Promise<boolean>;
}

export interface LoopbackListenResult<Listener extends Server = Server> {
  localPort: number;
  /** Listens on 127.0.0.1. The caller has to close it. */
  server: Listener;
}

/** Takes a port of 127.0.0.1 that no other program uses on ::1, since "localhost" may resolve to either. */
export async function listenOnLoopbackPort<Listener extends Server = Server>({
  port: firstPort,
  strategy,
  shiftLimit = MAX_LOOPBACK_PORT_SHIFT,
  createServer = createTcpServer as () => Listener,
  onRetryableConflict,
}: LoopbackListenRequest<Listener>): Promise<LoopbackListenResult<Listener>> {
  const isExact = strategy === "canonical_only";
  const server = createServer();
  try {
    let port = firstPort;
    for (let attempts = 0; attempts <= shiftLimit && port <= MAX_PORT; attempts++) {
      const ipv6 = await probeIpv6Loopback(port);
      if (ipv6 === "available") {
        const failure = await listen(server, port, "127.0.0.1");
        if (!failure) return { localPort: readPort(server) ?? port, server };
        if (!isRetryableListenError(failure)) throw failure;
        if (await onRetryableConflict?.(port)) continue;
        if (isExact) throw new CodedError(`localhost:${port} is unavailable.`, failure.code!, { cause: failure });
      } else if (isExact) {
        throw createIpv6Refusal(port, ipv6 === "permission_denied" ? "EACCES" : "EADDRINUSE");
      }
      port = nextCandidatePort(port);
    }
    const message = isExact
      ? `localhost:${firstPort} is unavailable.`
      : `No available loopback port was found starting at ${firstPort}.`;
    throw new CodedError(message, "EADDRINUSE");
  } catch (error) {
    server.close();
    throw error;
  }
}

/**
 * Makes a server of 127.0.0.1 also answer on ::1, until it closes: clients try ::1 first for "localhost", and any user
 * of this computer could listen there. If somebody already does, closes the server and throws.
 */
export async function answerOnIpv6Loopback(server: Server, port: number): Promise<void> {
  const ipv6Server = createTcpServer((socket) => void server.emit("connection", socket));
  const failure = await listen(ipv6Server, port, "::1");
  if (failure?.code === "EADDRINUSE") {
    server.close();
    throw createIpv6Refusal(port, failure.code);
  }
  // Any other failure counts as missing IPv6. Without IPv6, nobody else can answer there either.
  if (failure) return;
  // Ignored: if a connection can't be accepted, only its client fails.
  ipv6Server.on("error", () => {});
  const close = server.close.bind(server);
  server.close = (callback) => {
    ipv6Server.close();
    return close(callback);
  };
}

function createIpv6Refusal(port: number, code: "EACCES" | "EADDRINUSE"): Error {
  return new CodedError(`localhost:${port} is unavailable on ::1.`, code);
}

export type LoopbackAnswer = "available" | "unavailable" | "permission_denied";

export function probeIpv6Loopback(port: number): Promise<LoopbackAnswer> {
  return probeLoopback(port, "::1");
}

/** Whether the port is free on `host`. The probe has released it again when this resolves. */
export async function probeLoopback(port: number, host: "127.0.0.1" | "::1"): Promise<LoopbackAnswer> {
  const probe = createTcpServer();
  let failure: NodeJS.ErrnoException | null;
  try {
    failure = await listen(probe, port, host);
  } catch {
    return "unavailable";
  }
  if (!failure) {
    probe.close();
    await once(probe, "close");
    return "available";
  }
  switch (failure.code) {
    // Without IPv6 no other program can hold the port there.
    case "EAFNOSUPPORT":
    case "EADDRNOTAVAIL":
      return "available";
    case "EADDRINUSE":
      return "unavailable";
    case "EACCES":
      return "permission_denied";
    default:
      throw failure;
  }
}

export function isRetryableListenError(error: unknown): boolean {
  const code = (error as NodeJS.ErrnoException | null)?.code;
  return code === "EADDRINUSE" || code === "EACCES" || code === "EADDRNOTAVAIL";
}

/** Returns `MAX_PORT + 1` after the last port. */
export function nextCandidatePort(port: number): number {
  return Math.min(port, MAX_PORT) + 1;
}

/** The system's error, or null once the server listens. Throws for an invalid port. */
function listen(server: Server, port: number, host: string): Promise<NodeJS.ErrnoException | null> {
  const { promise, resolve } = Promise.withResolvers<NodeJS.ErrnoException | null>();
  const onListening = () => settle(null);
  server.once("listening", onListening).once("error", settle);
  try {
    server.listen({ port, host });
  } catch (error) {
    settle(null);
    throw error;
  }
  return promise;

  function settle(failure: NodeJS.ErrnoException | null): void {
    server.off("listening", onListening).off("error", settle);
    resolve(failure);
  }
}

function readPort(server: Server): number | null {
  const address = server.address();
  return typeof address === "object" ? (address?.port ?? null) : null;
}
