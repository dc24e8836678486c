import { randomUUID } from "node:crypto";
import { buildTcpDataFrame } from "@orvane/forgebay-core/machine-protocols/tcp-data-frames";
import { asRecord, readText } from "@orvane/forgebay-core/read-value";
import { isPort } from "@orvane/port-forwarding/project-port-forwarding-policy";
import type { RawData, WebSocket } from "ws";
import { type DaemonFrame, parseDaemonFrame, readDaemonErrorText } from "../../machine-daemon/daemon-frames.ts";
import { endWhenSilent } from "../../machine-daemon/end-when-silent.ts";
import { DaemonControlClosedError, openDaemonControl } from "../../machine-daemon/open-daemon-control.ts";
import type { ManagedDaemonConnectInfo } from "../../service-client/managed-daemon-connect-info.ts";
import { closeOnceSent } from "./close-once-sent.ts";
import { decodeBase64 } from "./lent-bytes.ts";

export const DIRECT_DAEMON_PROXY_OPEN_TIMEOUT_MS = 12_000;
const NOT_OPEN_MESSAGE = "Daemon proxy control websocket is not open.";

export type ResolveDaemonConnectInfo = (request: {
  alias: string;
  allowWake: boolean;
  instanceId?: string;
}) => Promise<ManagedDaemonConnectInfo>;

export interface DirectDaemonProxyExecSocketEvents {
  open: object;
  message: { data: Uint8Array };
  error: { data: Error };
  close: { code: number };
}

/**
 * Called without an error once the data has been passed to the system, and with one if it never will be. If the
 * connection is already closed, `send` calls it without an error, too.
 */
type SendCallback = (error?: Error) => void;
type Listener<Name extends keyof DirectDaemonProxyExecSocketEvents> = (
  event: DirectDaemonProxyExecSocketEvents[Name],
) => void;
type Listeners = { [Name in keyof DirectDaemonProxyExecSocketEvents]: Set<Listener<Name>> };

type Channel =
  | { kind: "none" }
  | { kind: "opening"; waiting: { bytes: Uint8Array; callback?: SendCallback }[]; timer: NodeJS.Timeout }
  | { kind: "ready" };

/**
 * A TCP connection on a remote machine, used like a WebSocket: the first text names host and port, and all bytes after
 * it belong to the connection. It starts to connect at once, so check `readyState` before waiting for an event.
 */
export class DirectDaemonProxyExecSocket {
  /** Has no effect, and is there only for code that expects a WebSocket: data always comes as bytes. */
  binaryType = "nodebuffer";
  /** As in a WebSocket: connecting, open, closed. */
  readyState: 0 | 1 | 3 = 0;
  readonly requestId = createId();
  channelId = createId();

  readonly #closing = new AbortController();
  readonly #listeners: Listeners = { open: new Set(), message: new Set(), error: new Set(), close: new Set() };
  readonly #pongListeners = new Set<() => void>();
  #socket: WebSocket | null = null;
  #channel: Channel = { kind: "none" };
  #sentBytes = 0;

  constructor(
    resolveConnectInfo: ResolveDaemonConnectInfo,
    alias: string,
    instanceId: string | null = null,
    allowWake = true,
  ) {
    void openDaemonControl({
      resolveConnectInfo: async () => resolveConnectInfo({ alias, allowWake, ...(instanceId && { instanceId }) }),
      allowWake,
      createRequestId: () => this.requestId,
      signal: this.#closing.signal,
      onReady: (socket) => this.#begin(socket),
    }).catch((error: unknown) => {
      if (!(error instanceof DaemonControlClosedError)) {
        this.#fail(error);
        return;
      }
      if (error.cause) this.#emit("error", { data: toError(error.cause) });
      this.#finish(error.closeCode);
    });
  }

  /** How many bytes wait to be sent. */
  get bufferedAmount(): number {
    const waiting = this.#channel.kind === "opening" ? this.#channel.waiting : [];
    return waiting.reduce((sum, { bytes }) => sum + bytes.length, this.#socket?.bufferedAmount ?? 0);
  }

  send(data: string | Uint8Array, callback?: SendCallback): void {
    if (this.readyState === 3) {
      callback?.();
      return;
    }
    const refusal = typeof data === "string" ? this.#open(data, callback) : this.#sendBytes(data, callback);
    if (refusal !== null) callback?.(new Error(refusal));
  }

  /** Drops data that still waits for the machine's port to open. */
  close(): void {
    this.#finish(1000);
  }

  ping(): void {
    if (this.#socket?.readyState === this.#socket?.OPEN) this.#socket?.ping();
  }

  /** Holds back the machine's bytes until `resume`. */
  pause(): void {
    if (this.readyState === 1) this.#socket?.pause();
  }

  resume(): void {
    this.#socket?.resume();
  }

  addEventListener<Name extends keyof DirectDaemonProxyExecSocketEvents>(name: Name, listener: Listener<Name>): void {
    this.#listeners[name].add(listener);
  }

  removeEventListener<Name extends keyof DirectDaemonProxyExecSocketEvents>(
    name: Name,
    listener: Listener<Name>,
  ): void {
    this.#listeners[name].delete(listener);
  }

  /** "pong" says that the machine has all that was sent before the ping, or that its port has opened. */
  on(name: string, listener: () => void): void {
    if (name === "pong") this.#pongListeners.add(listener);
  }

  off(name: string, listener: () => void): void {
    if (name === "pong") this.#pongListeners.delete(listener);
  }

  removeListener(name: string, listener: () => void): void {
    this.off(name, listener);
  }

  #begin(socket: WebSocket): void {
    this.#socket = socket;
    this.readyState = 1;
    socket.on("message", (data) => this.#receive(data));
    socket.on("pong", () => this.#emitPong());
    socket.on("error", (error) => {
      if (this.readyState !== 3) this.#emit("error", { data: error });
    });
    socket.on("close", (code) => this.#finish(code));
    endWhenSilent(socket, () => this.#sentBytes);
    this.#emit("open", {});
  }

  /** Returns why the handshake is refused, or null. */
  #open(handshake: string, callback?: SendCallback): string | null {
    if (this.readyState !== 1) return "Daemon proxy control websocket is not ready.";
    if (this.#channel.kind !== "none") return "Daemon proxy handshake has already been sent.";
    const target = parseHandshake(handshake);
    if (!target) return "Daemon proxy expected JSON handshake payload.";
    if (target.port === null) return "Daemon proxy handshake is missing a valid port.";

    const timer = setTimeout(
      () => this.#fail(new Error("Timed out opening daemon TCP proxy channel.")),
      DIRECT_DAEMON_PROXY_OPEN_TIMEOUT_MS,
    ).unref();
    this.#channel = { kind: "opening", waiting: [], timer };
    const { channelId, requestId } = this;
    this.#sendFrame(JSON.stringify({ type: "tcp_open", requestId, channelId, ...target }), callback);
    return null;
  }

  #sendBytes(bytes: Uint8Array, callback?: SendCallback): string | null {
    if (this.#channel.kind === "none") return "Daemon proxy handshake has not been sent.";
    if (bytes.length === 0) callback?.();
    else if (this.#channel.kind === "opening") this.#channel.waiting.push({ bytes, callback });
    else this.#sendData(bytes, callback);
    return null;
  }

  #sendData(bytes: Uint8Array, callback?: SendCallback): void {
    this.#sentBytes += bytes.length;
    this.#sendFrame(buildTcpDataFrame(this.channelId, bytes), callback);
  }

  #sendFrame(text: string | Buffer, callback?: SendCallback): void {
    if (this.#socket?.readyState === this.#socket?.OPEN) this.#socket?.send(text, { binary: false }, callback);
    else callback?.(new Error(NOT_OPEN_MESSAGE));
  }

  #receive(data: RawData): void {
    const frame = this.readyState === 1 && parseDaemonFrame(data);
    if (!frame) return;
    switch (frame.type) {
      case "tcp_open_result":
        if (frame.requestId === this.requestId) this.#completeOpening(frame);
        break;
      case "tcp_data": {
        if (!this.#isOwn(frame) || typeof frame.data !== "string") return;
        const bytes = decodeBase64(frame.data);
        if (bytes.length > 0) this.#emit("message", { data: bytes });
        break;
      }
      case "tcp_eof":
      case "tcp_closed":
        if (!this.#isOwn(frame)) return;
        if (typeof asRecord(frame.error)?.message === "string") this.#emit("error", { data: readError(frame) });
        this.close();
        break;
      case "error":
        this.#emit("error", { data: readError(frame) });
        break;
      case "pong":
        this.#emitPong();
    }
  }

  #completeOpening(frame: DaemonFrame): void {
    if (this.#channel.kind !== "opening") return;
    if (frame.status !== "ok") {
      this.#fail(readError(frame));
      return;
    }
    const { timer, waiting } = this.#channel;
    clearTimeout(timer);
    this.channelId = readText(frame.channelId) || this.channelId;
    this.#channel = { kind: "ready" };
    for (const { bytes, callback } of waiting) this.#sendData(bytes, callback);
    this.#emitPong();
  }

  #isOwn(frame: DaemonFrame): boolean {
    return readText(frame.channelId) === this.channelId;
  }

  #fail(error: unknown): void {
    if (this.readyState === 3) return;
    this.#emit("error", { data: toError(error) });
    this.#finish(1000);
  }

  #finish(code: number): void {
    if (this.readyState === 3) return;
    this.readyState = 3;
    this.#closing.abort();
    const channel = this.#channel;
    const socket = this.#socket;
    if (channel.kind === "opening") {
      clearTimeout(channel.timer);
      for (const { callback } of channel.waiting.splice(0)) callback?.(new Error(NOT_OPEN_MESSAGE));
    }
    if (socket) {
      const { channelId } = this;
      closeOnceSent(socket, channel.kind === "none" ? null : JSON.stringify({ type: "tcp_close", channelId }));
    }
    this.#emit("close", { code });
  }

  #emit<Name extends keyof DirectDaemonProxyExecSocketEvents>(
    name: Name,
    event: DirectDaemonProxyExecSocketEvents[Name],
  ): void {
    for (const listener of [...this.#listeners[name]]) listener(event);
  }

  #emitPong(): void {
    for (const listener of [...this.#pongListeners]) listener();
  }
}

function createId(): string {
  return randomUUID().replaceAll("-", "");
}

function parseHandshake(text: string): { host: string; port: number | null } | null {
  let handshake: DaemonFrame | null;
  try {
    handshake = asRecord(JSON.parse(text));
  } catch {
    return null;
  }
  if (!handshake) return null;
  const { host } = handshake;
  const port = typeof handshake.port === "string" ? Number(handshake.port) : handshake.port;
  return { host: typeof host === "string" ? host : "localhost", port: isPort(port) ? port : null };
}

function readError(frame: DaemonFrame): Error {
  return new Error(readDaemonErrorText(frame));
}

function toError(value: unknown): Error {
  return value instanceof Error ? value : new Error(String(value));
}
