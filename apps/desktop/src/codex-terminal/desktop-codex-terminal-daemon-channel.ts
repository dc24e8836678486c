/*
 * Connects one terminal to its machine's daemon and carries requests, their responses and the
 * terminal's own messages over a single socket. `connect` runs the handshake, and `#begin` takes
 * over the socket once the daemon has proved new enough. From then on `#receive` hands each frame
 * to a waiting request or to the terminal. Every ending after that passes through `#end`, which
 * aborts one shared signal, fails the pending requests and reports to the owner once.
 */
import { randomUUID } from "node:crypto";
import {
  CODEX_TUI_REMOTE_RENDERER_CAPABILITY,
  findMissingControlCapabilities,
  NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY,
} from "@orvane/forgebay-core/machine-protocols/control-capabilities";
import {
  parseControlReadyMessage,
  TTY_CONTROL_PROTOCOL_VERSION,
} from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import { type RawData, WebSocket } from "ws";
import { type DaemonFrame, parseDaemonFrame } from "../machine-daemon/daemon-frames.ts";
import { endWhenSilent } from "../machine-daemon/end-when-silent.ts";
import {
  DaemonControlClosedError,
  type DaemonControlTerms,
  openDaemonControl,
} from "../machine-daemon/open-daemon-control.ts";
import type { DesktopControlPlaneClient } from "../service-client/control-plane-client.ts";
import { resolveDesktopManagedDaemonConnectInfo } from "../service-client/managed-daemon-connect-info.ts";
import { REMOTE_BUFFER_LIMIT_BYTES } from "./create-codex-loopback-forwarder.ts";

export const CONNECT_TIMEOUT_MS = 30_000;
export const REQUEST_TIMEOUT_MS = 30_000;

/**
 * Serves as the error for whatever is cut off by `close` and, without its full stop, as the reason
 * in the socket's close frame.
 */
const CLOSED = "Codex Terminal closed.";
const GARBLED = "The local Orvane service returned invalid data.";
const HUNG_UP = "The Codex connection to this forgebay closed.";
const TERMS: DaemonControlTerms = {
  timeoutMs: CONNECT_TIMEOUT_MS,
  timedOut: "Timed out connecting to the local Orvane service.",
  refused: "The local Orvane service rejected the connection.",
  garbled: GARBLED,
};
const REQUIRED_CAPABILITIES = [CODEX_TUI_REMOTE_RENDERER_CAPABILITY, NATIVE_AGENT_IMAGE_BATCH_UPLOAD_CAPABILITY];
/**
 * Resumed and new threads use different names for the same two kinds of message, data and closing.
 */
const TERMINAL_MESSAGES = ["codex_tui_data", "codex_tui_new_thread_data"];
const CLOSED_MESSAGES = ["codex_tui_closed", "codex_tui_new_thread_closed"];

export interface DaemonChannelOptions {
  controlPlaneClient: DesktopControlPlaneClient;
  instanceId: string;
  /** Whether a sleeping machine may be woken up. */
  allowWake: boolean;
  /** Called with the messages for the terminal, also with the one that ends it. */
  onMessage(message: DaemonFrame): void;
  /** Called once when the connection has ended: with the reason, unless this side has closed it. */
  onClose(error?: Error): void;
  resolveConnectInfo?: typeof resolveDesktopManagedDaemonConnectInfo;
}

/**
 * A request leaves the map when it is answered, when it times out or when the channel ends,
 * whichever comes first.
 */
interface PendingRequest {
  responseType: string;
  resolve(response: DaemonFrame): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

/** One terminal's connection to the daemon of its machine. It connects once and can't be reused after its end. */
export class DesktopCodexTerminalDaemonChannel {
  readonly #options: DaemonChannelOptions;
  /**
   * Also serves as the mark that the channel has ended: `#receive` and `#end` do nothing once its
   * signal is aborted.
   */
  readonly #closing = new AbortController();
  readonly #pending = new Map<unknown, PendingRequest>();
  /**
   * Stays null until the daemon's version and capabilities have been checked, so `send` can't use
   * a socket too early.
   */
  #socket: WebSocket | null = null;

  constructor(options: DaemonChannelOptions) {
    this.#options = options;
  }

  /** How many bytes wait to be sent. */
  get bufferedAmount(): number {
    return this.#socket?.bufferedAmount ?? 0;
  }

  async connect(): Promise<void> {
    const { allowWake, controlPlaneClient, instanceId } = this.#options;
    const { resolveConnectInfo = resolveDesktopManagedDaemonConnectInfo } = this.#options;
    const wakeSource = allowWake ? "desktop_workbench_open" : null;
    const { signal } = this.#closing;
    try {
      const connecting = openDaemonControl({
        allowWake,
        createRequestId: randomUUID,
        // The frames carry JSON as a string. Escaping can double its size.
        maxPayload: 2 * REMOTE_BUFFER_LIMIT_BYTES,
        onReady: (socket, ready) => this.#begin(socket, ready),
        resolveConnectInfo: () => resolveConnectInfo({ controlPlaneClient, instanceId, wakeSource }),
        signal,
        terms: TERMS,
      });
      // The lookup, a grant or a recovery may never settle. Waiting for the signal as well lets
      // `close` end the attempt at once with its own reason.
      await untilAborted(connecting, signal);
    } catch (error) {
      // Other errors, such as the one from `close`, go to the caller as they are. Only a
      // connection closed during the handshake still has to be turned into an end of the channel.
      if (!(error instanceof DaemonControlClosedError)) throw error;
      const reason = error.cause instanceof Error ? error.cause : new Error(HUNG_UP);
      this.#end(reason);
      throw reason;
    }
  }

  /** Sends a request and resolves to its response, which is recognised by its id and type. */
  request(payload: object, responseType: string, timeoutMs = REQUEST_TIMEOUT_MS): Promise<DaemonFrame> {
    // Spread after the payload below, so this id replaces one that the caller has set.
    const requestId = randomUUID().replaceAll("-", "");
    const { promise, resolve, reject } = Promise.withResolvers<DaemonFrame>();
    // Comes before the timer and the map entry, so a failed send leaves nothing behind. It throws
    // directly instead of returning a rejected promise. The response can't overtake the entry, as
    // frames are read only after this code has returned.
    this.send({ ...payload, requestId });
    const timer = setTimeout(() => {
      // A response that comes later finds no request and can't settle anything.
      this.#pending.delete(requestId);
      reject(new Error(`Timed out waiting for ${responseType}.`));
    }, timeoutMs).unref();
    this.#pending.set(requestId, { responseType, resolve, reject, timer });
    return promise;
  }

  send(payload: object): void {
    const socket = this.#socket;
    if (socket?.readyState !== WebSocket.OPEN) throw new Error("Codex Terminal is not connected to this forgebay.");
    socket.send(JSON.stringify(payload));
  }

  close(): void {
    this.#end();
  }

  #begin(socket: WebSocket, frame: DaemonFrame): void {
    const ready = parseControlReadyMessage(frame);
    // An unreadable ready message fails here too, since its missing version differs from the
    // expected one. The capabilities are therefore read only from a valid message.
    if (
      ready?.protocolVersion !== TTY_CONTROL_PROTOCOL_VERSION ||
      findMissingControlCapabilities(ready.capabilities, REQUIRED_CAPABILITIES).length > 0
    ) {
      throw new Error("This forgebay needs a newer local service before Codex can open in Terminal.");
    }
    this.#socket = socket;
    socket.on("message", (data) => this.#receive(data));
    socket.on("close", () => this.#end(new Error(HUNG_UP)));
    endWhenSilent(socket);
  }

  #receive(data: RawData): void {
    // Frames can still arrive while the socket is closing; they are dropped.
    if (this.#closing.signal.aborted) return;
    const message = parseDaemonFrame(data);
    if (!message) {
      this.#end(new Error(GARBLED));
      return;
    }
    const type = String(message.type);
    const request = this.#pending.get(message.requestId);
    // The id alone isn't enough. A frame of type "codex_tui_data" that carries the id of a waiting
    // request still goes to the terminal, and the request keeps waiting. Frames that fit no case
    // are ignored.
    if (request?.responseType === type) {
      this.#pending.delete(message.requestId);
      clearTimeout(request.timer);
      request.resolve(message);
    } else if (TERMINAL_MESSAGES.includes(type)) {
      this.#options.onMessage(message);
    } else if (CLOSED_MESSAGES.includes(type)) {
      // Must come before `close`, which calls `onClose` without an error: this message is the only
      // one to say why the terminal ended.
      this.#options.onMessage(message);
      this.close();
    }
  }

  #end(error?: Error): void {
    // Keeps `onClose` to one call. Closing the socket below causes its own "close" event, which
    // leads here again.
    if (this.#closing.signal.aborted) return;
    const reason = error ?? new Error(CLOSED);
    // Aborted before any callback runs, so an owner that calls `close` from `onClose` gets no
    // second round.
    this.#closing.abort(reason);
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(reason);
    }
    this.#pending.clear();
    this.#socket?.close(1000, CLOSED.slice(0, -1));
    // Passes the original argument, not `reason`: after `close` the owner gets undefined, while
    // pending requests fail with "Codex Terminal closed."
    this.#options.onClose(error);
  }
}
