import { once } from "node:events";
import { createServer, type IncomingMessage, STATUS_CODES } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { closeHttpServer } from "@orvane/forgebay-core/close-http-server";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";
import {
  parseCodexTuiDataMessage,
  parseCodexTuiNewThreadDataMessage,
} from "@orvane/forgebay-core/machine-protocols/codex-tui-messages";
import { type WebSocket, WebSocketServer } from "ws";
import { hideLocalFiles } from "./images/hide-local-files.ts";

/** With more than this waiting for the machine, the forwarder stops reading from the CLI. */
export const FORWARDER_BUFFER_HIGH_WATER_BYTES = 2 * 1024 ** 2;
/** If more than this waits for the machine, the terminal ends. */
export const FORWARDER_BUFFER_LIMIT_BYTES = 16 * 1024 ** 2;
export const FORWARDER_BUFFER_LIMIT_TASKS = 1024;
/**
 * If more than this waits for the CLI, the terminal ends. The CLI accepts frames of this size: a thread's messages come
 * in one frame, with all their pictures.
 */
export const REMOTE_BUFFER_LIMIT_BYTES = 128 * 1024 ** 2;

/** The machine's end of the terminal. */
export interface CodexTuiRendererChannel {
  readonly channelId: string;
  /** How many bytes wait to be sent. */
  readonly bufferedAmount: number;
  send(frame: string | Buffer): void;
  close(): void;
}

export interface CodexLoopbackForwarderOptions {
  /** The CLI must send it as a bearer token. */
  token: string;
  normalizeAttachmentError(error: unknown): Error;
  /** Returns what to send to the machine in place of a text frame. Later frames wait until it's done. */
  transformRendererFrame?(frame: { data: string; signal: AbortSignal }): Promise<string>;
}

export type CodexLoopbackForwarder = Awaited<ReturnType<typeof createCodexLoopbackForwarder>>;

/**
 * A WebSocket server for exactly one client, the "renderer": the CLI that draws the terminal here. Connects it with the
 * machine.
 */
export async function createCodexLoopbackForwarder({
  normalizeAttachmentError,
  token,
  transformRendererFrame = async ({ data }) => data,
}: CodexLoopbackForwarderOptions) {
  const accepted = Promise.withResolvers<void>();
  const attachmentFailure = Promise.withResolvers<Error>();
  const input = { abort: new AbortController(), turns: createTurns(), bytes: 0, frames: 0 };
  let renderer: WebSocket | null = null;
  let channel: CodexTuiRendererChannel | null = null;
  let wasAccepted = false;
  let isChannelClosed = false;
  let isClosed = false;
  let isClosedByRenderer = false;
  accepted.promise.catch(() => {});

  const sockets = new WebSocketServer({ noServer: true, clientTracking: false });
  const server = createServer((_request, response) => void response.writeHead(404).end());
  server.on("upgrade", receiveUpgrade);
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  server.on("error", accepted.reject);

  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Resolves when the renderer has connected, and rejects when it can't any more. */
    rendererAccepted: accepted.promise,
    /** Resolves with the reason when the renderer's input can't be forwarded to the machine. */
    attachmentFailure: attachmentFailure.promise,
    setChannel(remote: CodexTuiRendererChannel): void {
      if (channel) throw new Error("Codex renderer remote channel is already set.");
      channel = remote;
    },
    sendRemoteMessage,
    close,
  };

  function receiveUpgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    connection.on("error", () => connection.destroy());
    if (isClosed) refuse(connection, 503);
    // Any website can reach this port, but no page can send this header with a WebSocket.
    else if (!isSameSecret(request.headers.authorization ?? "", `Bearer ${token}`)) refuse(connection, 401);
    else if (wasAccepted) refuse(connection, 409);
    else sockets.handleUpgrade(request, connection, head, attach);
  }

  function attach(socket: WebSocket): void {
    renderer = socket;
    wasAccepted = true;
    socket.on("message", receive);
    socket.on("error", closeChannel);
    socket.on("close", () => {
      if (isClosed) return;
      isClosedByRenderer = true;
      renderer = null;
      input.abort.abort(new Error("The Codex renderer connection closed."));
      closeChannel();
    });
    accepted.resolve();
  }

  function receive(data: unknown, isBinary: boolean): void {
    if (!channel) {
      renderer?.close(1011, "remote channel unavailable");
      return;
    }
    const bytes = data as Buffer;
    input.bytes += bytes.length;
    input.frames += 1;
    if (input.bytes > FORWARDER_BUFFER_LIMIT_BYTES || input.frames > FORWARDER_BUFFER_LIMIT_TASKS) {
      const message = "Codex renderer input exceeded the local forwarding limit.";
      failAttachment(new CodedError(message, "input_queue_overflow"));
      return;
    }
    if (input.bytes > FORWARDER_BUFFER_HIGH_WATER_BYTES) renderer?.pause();
    void input.turns.take(() => forward(bytes, isBinary)).catch(failAttachment);
  }

  async function forward(bytes: Buffer, isBinary: boolean): Promise<void> {
    const { signal } = input.abort;
    try {
      signal.throwIfAborted();
      const frame = isBinary ? bytes : await transformRendererFrame({ data: bytes.toString(), signal });
      if (!channel || isChannelClosed) return;
      if (Buffer.byteLength(frame) + channel.bufferedAmount > FORWARDER_BUFFER_LIMIT_BYTES) closeForOverflow();
      else channel.send(frame);
    } finally {
      input.bytes -= bytes.length;
      input.frames -= 1;
      if (input.bytes <= FORWARDER_BUFFER_HIGH_WATER_BYTES) renderer?.resume();
    }
  }

  function sendRemoteMessage(message: unknown): void {
    const frame = parseCodexTuiDataMessage(message) ?? parseCodexTuiNewThreadDataMessage(message);
    if (!frame || !renderer || renderer.readyState !== renderer.OPEN) return;
    // Local files need hiding only in text frames: the renderer ignores binary ones.
    const payload = frame.encoding === "utf8" ? hideLocalFiles(frame.data) : Buffer.from(frame.data, "base64");
    if (payload === null) return;
    if (Buffer.byteLength(payload) + renderer.bufferedAmount > REMOTE_BUFFER_LIMIT_BYTES) closeForOverflow();
    else renderer.send(payload);
  }

  function failAttachment(error: unknown): void {
    // Ignores failures after the renderer has disconnected, and all but the first.
    if (isClosed || isClosedByRenderer || input.abort.signal.aborted) return;
    attachmentFailure.resolve(normalizeAttachmentError(error));
    input.abort.abort(error);
    renderer?.close(1011, "local image attachment failed");
    closeChannel();
  }

  function closeForOverflow(): void {
    renderer?.close(1013, "renderer transport buffer overflow");
    closeChannel();
  }

  function closeChannel(): void {
    if (!channel || isChannelClosed) return;
    isChannelClosed = true;
    channel.close();
  }

  async function close(): Promise<void> {
    if (isClosed) return;
    isClosed = true;
    input.abort.abort(new Error("The Codex renderer bridge closed."));
    accepted.reject(new Error("Codex renderer listener closed before a client connected."));
    closeChannel();
    renderer?.terminate();
    renderer = null;
    await Promise.all([closeHttpServer(server), input.turns.whenIdle()]);
  }
}

function refuse(connection: Duplex, status: number): void {
  const head = [`HTTP/1.1 ${status} ${STATUS_CODES[status]}`, "Connection: close", "Content-Length: 0"];
  connection.end(`${head.join("\r\n")}\r\n\r\n`, () => connection.destroy());
}
