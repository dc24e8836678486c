import type { Duplex } from "node:stream";

export interface Frame {
  type?: string;
  [member: string]: unknown;
}

export interface TcpTunnels {
  receive(frame: Frame): void;
  close(): void;
}

/** TCP connections of a machine, carried as frames of its control connection. */
export function createTcpTunnels({
  send,
  connect,
}: {
  send(frame: object): void;
  /** Null when nothing listens on the port. */
  connect(port: number): Duplex | null;
}): TcpTunnels {
  const channels = new Map<unknown, Duplex>();

  return {
    receive(frame) {
      const channel = channels.get(frame.channelId);
      if (frame.type === "tcp_open") open(frame);
      else if (frame.type === "tcp_data") channel?.write(Buffer.from(String(frame.data), "base64"));
      else if (frame.type === "tcp_close") channel?.end();
      else send({ type: "error", code: "unsupported", message: `The machine knows no "${frame.type}".` });
    },
    close() {
      for (const channel of channels.values()) channel.destroy();
    },
  };

  function open({ requestId, channelId, port }: Frame): void {
    const channel = connect(Number(port));
    if (!channel) {
      send({
        type: "tcp_open_result",
        requestId,
        channelId,
        status: "error",
        message: `Nothing listens on port ${port}.`,
      });
      return;
    }
    channels.set(channelId, channel);
    channel.on("data", (data: Buffer) => send({ type: "tcp_data", channelId, data: data.toString("base64") }));
    channel.on("end", () => send({ type: "tcp_eof", channelId }));
    channel.on("error", () => channel.destroy());
    channel.on("close", () => {
      channels.delete(channelId);
      send({ type: "tcp_closed", channelId });
    });
    send({ type: "tcp_open_result", requestId, channelId, status: "ok" });
  }
}
