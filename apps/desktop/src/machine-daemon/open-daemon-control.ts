import { randomUUID } from "node:crypto";
import { TLSSocket } from "node:tls";
import { createManagedDaemonControlAuthHandshake } from "@orvane/forgebay-core/machine-protocols/control-auth-handshake";
import {
  isManagedDaemonGrantAuthUnavailable,
  readManagedDaemonControlAuthErrorCode,
} from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { TTY_CONTROL_REQUIRED_CAPABILITIES } from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import {
  isUntrustedCertificateError,
  withSystemTrustRetry,
  withSystemTrustWebSocket,
} from "@orvane/forgebay-core/system-trust";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import { type RawData, WebSocket } from "ws";
import type { ManagedDaemonConnectInfo } from "../service-client/managed-daemon-connect-info.ts";
import { createPlaces } from "./create-places.ts";
import { type DaemonFrame, parseDaemonFrame, readDaemonErrorText } from "./daemon-frames.ts";
import { endWithItsAddress } from "./end-with-its-address.ts";

export const DIRECT_DAEMON_PROXY_CONNECT_TIMEOUT_MS = 12_000;
const KEEP_ALIVE_AFTER_MS = 30_000;
/** Of one machine. Each costs this process a moment, and hundreds at once would hold the windows up. */
const MOST_HANDSHAKES = 32;

/** How long an attempt may take, and what its failures are called. */
export interface DaemonControlTerms {
  /** For the WebSocket and the grant together. */
  timeoutMs: number;
  timedOut: string;
  /** For a refusal without a reason of the daemon's own. */
  refused?: string;
  /** For what is no frame at all; by default that counts for nothing. */
  garbled?: string;
}

const TUNNEL_TERMS: DaemonControlTerms = {
  timeoutMs: DIRECT_DAEMON_PROXY_CONNECT_TIMEOUT_MS,
  timedOut: "Timed out connecting daemon control websocket.",
};

export interface DaemonControlRequest {
  /** Asked anew for each attempt. */
  resolveConnectInfo(): Promise<ManagedDaemonConnectInfo>;
  allowWake: boolean;
  /** Asked anew for each attempt, too. */
  createRequestId(): string;
  /** Ends the attempt at any stage. */
  signal: AbortSignal;
  terms?: DaemonControlTerms;
  /** For one frame of the daemon's, in bytes. By default there is room for any tunnel's. */
  maxPayload?: number;
  /**
   * Called with the daemon's last word before any later frame is read. The socket has an error listener already. Throws
   * when the daemon can't serve the caller, which ends the connection.
   */
  onReady(socket: WebSocket, ready: DaemonFrame): void;
}

/** The daemon hung up before it let the client in. */
export class DaemonControlClosedError extends Error {
  override readonly name = "DaemonControlClosedError";
  readonly closeCode: number;

  constructor(closeCode: number, cause: unknown) {
    super("The daemon closed its control websocket.", { cause });
    this.closeCode = closeCode;
  }
}

/** The daemon can't let anyone in the way it runs now. */
class DaemonOutdatedError extends Error {}

const SOCKET_OPTIONS = {
  // What travels is base64, on a thousand connections: compression costs more than it saves.
  perMessageDeflate: false,
  // Random masks keep old proxies from taking a page's bytes for HTTP. Ours go out in JSON and over TLS, and twice as fast.
  generateMask: (mask: Buffer) => void mask.fill(0),
};
const DaemonWebSocket = withSystemTrustWebSocket(WebSocket);
/** By address. A page opens many connections, and each spares itself the look at the machine's certificate. */
const tlsSessions = new Map<string, Buffer>();
const handshakes = new Map<string, ReturnType<typeof createPlaces>>();

/** Opens a machine daemon's control listener and proves itself there. A machine that can't answer is recovered once. */
export async function openDaemonControl(request: DaemonControlRequest): Promise<void> {
  const { allowWake, resolveConnectInfo, signal } = request;
  let recover: ManagedDaemonConnectInfo["recover"] | undefined;
  const attempt = async () => {
    signal.throwIfAborted();
    const info = await resolveConnectInfo();
    signal.throwIfAborted();
    recover = info.recover;
    const takePlace = handshakes.get(info.wsUrl) ?? createPlaces(MOST_HANDSHAKES);
    handshakes.set(info.wsUrl, takePlace);
    await takePlace(async () => {
      signal.throwIfAborted();
      await authorise(info, request);
    });
  };

  try {
    await withSystemTrustRetry(attempt, { signal });
  } catch (error) {
    const isRecoverable = error instanceof DaemonControlClosedError || error instanceof DaemonOutdatedError;
    if (!isRecoverable || !recover || signal.aborted) throw error;
    // A machine takes minutes to wake up.
    await untilAborted(recover({ requestId: randomUUID(), allowWake, signal }), signal);
    await withSystemTrustRetry(attempt, { signal });
  }
}

async function authorise(
  { issueGrant, target, wsUrl }: ManagedDaemonConnectInfo,
  { createRequestId, maxPayload = 32 * 1024 ** 2, onReady, signal, terms = TUNNEL_TERMS }: DaemonControlRequest,
): Promise<void> {
  const handshake = createManagedDaemonControlAuthHandshake({
    audience: "exec",
    capabilities: TTY_CONTROL_REQUIRED_CAPABILITIES,
    issueGrant,
    requestId: createRequestId(),
    target,
  });
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const socketOptions = { ...SOCKET_OPTIONS, maxPayload, session: tlsSessions.get(wsUrl) };
  const socket = new DaemonWebSocket(wsUrl, socketOptions);
  let awaitingChallenge = true;
  let socketError: unknown;
  let isSettled = false;
  const timer = setTimeout(() => fail(new Error(terms.timedOut)), terms.timeoutMs).unref();
  const abort = () => fail(signal.reason);
  signal.addEventListener("abort", abort);

  // Stays for good: an error that nobody hears ends the process, and a socket that was dropped still has them.
  socket.on("error", (error) => {
    socketError = error;
    if (isUntrustedCertificateError(error)) fail(error);
  });
  socket.on("upgrade", ({ socket: connection }) => {
    // An idle connection hears nothing of a machine that has vanished.
    connection.setKeepAlive(true, KEEP_ALIVE_AFTER_MS);
    endWithItsAddress(connection);
    if (!(connection instanceof TLSSocket) || connection.isSessionReused()) return;
    const session = connection.getSession();
    if (session) tlsSessions.set(wsUrl, session);
  });
  socket.on("open", () => send(handshake.initMessage));
  socket.on("message", receive);
  socket.on("close", close);
  return promise;

  function receive(data: RawData): void {
    const frame = parseDaemonFrame(data);
    if (!frame) {
      if (terms.garbled) fail(new Error(terms.garbled));
    } else if (frame.type === "control_auth_challenge") {
      awaitingChallenge = false;
      handshake.issueGrantForChallenge(frame).then(send, fail);
    } else if (frame.type === "control_ready") {
      try {
        handshake.confirmReady(frame.authConfirmation);
        settle();
        onReady(socket, frame);
        resolve();
      } catch (error) {
        refuse(error);
      }
    } else if (frame.type === "error") {
      const message = readDaemonErrorText(frame, terms.refused);
      const errorCode = readManagedDaemonControlAuthErrorCode(frame);
      const isOutdated = isManagedDaemonGrantAuthUnavailable({ errorCode, message, awaitingChallenge });
      fail(isOutdated ? new DaemonOutdatedError(message) : new Error(message));
    }
  }

  function send(frame: object): void {
    if (!isSettled) socket.send(JSON.stringify(frame), (error) => error && fail(error));
  }

  function close(code: number): void {
    fail(new DaemonControlClosedError(code, socketError));
  }

  function fail(error: unknown): void {
    if (!isSettled) refuse(error);
  }

  function refuse(error: unknown): void {
    settle();
    socket.close();
    reject(error);
  }

  function settle(): void {
    isSettled = true;
    clearTimeout(timer);
    signal.removeEventListener("abort", abort);
    socket.off("message", receive).off("close", close);
  }
}
