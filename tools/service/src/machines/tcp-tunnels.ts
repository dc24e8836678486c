import type { Duplex } from "node:stream";
import { buildTcpDataFrame } from "@orvane/forgebay-core/machine-protocols/tcp-data-frames";
import { isFilledText, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { WebSocket } from "ws";
import { findMismatch } from "../find-mismatch.ts";

export type Frame = Readonly<JsonRecord>;

export interface TcpTunnels {
  /** False for a frame that has nothing to do with tunnels. */
  receive(frame: Frame): boolean;
  close(): void;
}

export interface TcpTunnelsOptions {
  socket: Pick<WebSocket, "bufferedAmount" | "pause" | "resume" | "send">;
  /** Connects to a port of the machine. Resolves to null when nothing listens there. */
  connect(port: number): Promise<Duplex | null>;
}

/** How much may wait for a slow reader before its sender is paused. */
const MAX_QUEUED_BYTES = 1024 * 1024;

/** Carries TCP connections to a machine as frames of its control connection. A slow reader pauses the sender. */
export function createTcpTunnels({ socket, connect }: TcpTunnelsOptions): TcpTunnels {
  const channels = new Map<unknown, Duplex>();
  let isClosed = false;
  const send = (frame: object) => socket.send(JSON.stringify(frame));

  return {
    receive(frame) {
      const channel = channels.get(frame.channelId);
      if (frame.type === "tcp_open") void open(frame);
      else if (frame.type !== "tcp_data" && frame.type !== "tcp_close") return false;
      else if (!channel) refuse(frame, "This channel is not open.");
      else if (frame.type === "tcp_close") channel.end();
      else write(channel, frame);
      return true;
    },
    close() {
      isClosed = true;
      for (const channel of channels.values()) {
        // The program still gets the data that has arrived. Its answers are dropped, as the client is gone.
        channel.removeAllListeners("data").resume();
        channel.end(() => channel.destroy());
      }
    },
  };

  async function open(frame: Frame): Promise<void> {
    const { requestId, channelId, port } = frame;
    const mismatch = findMismatch(frame, {
      type: "tcp_open",
      requestId: isFilledText,
      channelId: (value) => isFilledText(value) && !channels.has(value),
      host: "localhost",
      port: Number.isInteger,
    });
    const channel = mismatch === null ? await connect(Number(port)) : null;
    if (isClosed) {
      channel?.destroy();
      return;
    }
    if (!channel) {
      const message = mismatch === null ? `Nothing listens on port ${port}.` : `The channel's "${mismatch}" is wrong.`;
      send({ type: "tcp_open_result", requestId, channelId, status: "error", message });
      return;
    }
    channels.set(channelId, channel);
    send({ type: "tcp_open_result", requestId, channelId, status: "ok" });
    channel.on("data", (data: Buffer) => {
      socket.send(buildTcpDataFrame(String(channelId), data), { binary: false }, () => channel.resume());
      if (socket.bufferedAmount > MAX_QUEUED_BYTES) channel.pause();
    });
    channel.on("drain", () => socket.resume());
    channel.on("end", () => send({ type: "tcp_eof", channelId }));
    let error: { message: string } | undefined;
    channel.on("error", ({ message }) => {
      error = { message };
    });
    channel.on("close", () => {
      channels.delete(channelId);
      socket.resume();
      send({ type: "tcp_closed", channelId, error });
    });
  }

  function write(channel: Duplex, frame: Frame): void {
    const data = typeof frame.data === "string" ? frame.data : "";
    const bytes = Buffer.from(data, "base64");
    // Decoding skips invalid characters, so the length shows them.
    if (bytes.length === 0 || bytes.length !== Buffer.byteLength(data, "base64")) {
      refuse(frame, "This is not base64.");
      return;
    }
    channel.write(bytes);
    if (channel.writableLength > MAX_QUEUED_BYTES) socket.pause();
  }

  function refuse({ channelId }: Frame, message: string): void {
    channels.get(channelId)?.destroy();
    send({ type: "tcp_closed", channelId, error: { message } });
  }
}
