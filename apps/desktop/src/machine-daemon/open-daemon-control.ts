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
/** How many handshakes with one machine run at once: hundreds would block this process, and with it the windows. */
const MOST_HANDSHAKES = 32;

/** An attempt's time limit, and the messages of its failures. */
export interface DaemonControlTerms {
  /** The time limit for the WebSocket and the grant together. */
  timeoutMs: number;
  timedOut: string;
  /** The message if the daemon refuses without giving a reason. */
  refused?: string;
  /** The message for data that isn't a frame. Without it, such data is ignored. */
  garbled?: string;
}

const TUNNEL_TERMS: DaemonControlTerms = {
  timeoutMs: DIRECT_DAEMON_PROXY_CONNECT_TIMEOUT_MS,
  timedOut: "Timed out connecting daemon control websocket.",
};

export interface DaemonControlRequest {
  /** Called again for each attempt. */
  resolveConnectInfo(): Promise<ManagedDaemonConnectInfo>;
  allowWake: boolean;
  /** Called again for each attempt, too. */
  createRequestId(): string;
  /** Ends the attempt at any stage. */
  signal: AbortSignal;
  terms?: DaemonControlTerms;
  /** The largest frame that the daemon may send, in bytes. The default is enough for any tunnel. */
  maxPayload?: number;
  /**
   * Called with the daemon's `control_ready` frame, before any later frame is read. The socket has an error listener
   * already. Throws when the daemon can't serve the caller, which ends the connection.
   */
  onReady(socket: WebSocket, ready: DaemonFrame): void;
}

/** The daemon closed the connection before the handshake was complete. */
export class DaemonControlClosedError extends Error {
  override readonly name = "DaemonControlClosedError";
  readonly closeCode: number;

  constructor(closeCode: number, cause: unknown) {
    super("The daemon closed its control websocket.", { cause });
    this.closeCode = closeCode;
  }
}

/** The daemon is too old for grants. Recovering its machine updates it. */
class DaemonOutdatedError extends Error {}

const SOCKET_OPTIONS = {
  // The data is base64, on up to a thousand connections: compression costs more than it saves.
  perMessageDeflate: false,
  // Random masks keep old proxies from mistaking a page's bytes for HTTP. This data is JSON over TLS, and is sent twice
  // as fast without them.
  generateMask: (mask: Buffer) => void mask.fill(0),
};
const DaemonWebSocket = withSystemTrustWebSocket(WebSocket);
/** TLS sessions by address. A page opens many connections, and resumed sessions skip the check of the certificate. */
const tlsSessions = new Map<string, Buffer>();
const handshakes = new Map<string, ReturnType<typeof createPlaces>>();

/** Connects to a machine daemon's control listener and authenticates. A machine that can't answer is recovered once. */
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
    // Stops waiting when the signal fires: a machine takes minutes to wake up.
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

  // Never removed: a closed socket can still emit errors, and without a listener they would end the process.
  socket.on("error", (error) => {
    socketError = error;
    if (isUntrustedCertificateError(error)) fail(error);
  });
  socket.on("upgrade", ({ socket: connection }) => {
    // With keep-alive, an idle connection notices that its machine has vanished.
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
