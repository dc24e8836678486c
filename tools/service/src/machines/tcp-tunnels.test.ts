/*
 * Drives the tunnels with a fake socket and a PassThrough that echoes whatever is written to it.
 * The loop sends chunks until the socket is paused, then delivers the waiting frames and confirms
 * them, which lets both directions move again.
 */
import { PassThrough } from "node:stream";
import { setImmediate } from "node:timers/promises";
import { expect, test } from "vitest";
import { createTcpTunnels } from "./tcp-tunnels.ts";

const CHUNK = Buffer.alloc(1024 * 1024, 7);
const CHUNKS = 8;

test("a client that reads slowly is sent no more than it takes, and gets everything", async () => {
  let isPaused = false;
  let onTheirWay: { text: string; sent?: () => void }[] = [];
  const socket = {
    bufferedAmount: 0,
    pause() {
      isPaused = true;
    },
    resume() {
      isPaused = false;
    },
    send(text: unknown, _options?: unknown, sent?: unknown) {
      socket.bufferedAmount += String(text).length;
      onTheirWay.push({ text: String(text), sent: sent as () => void });
    },
  };
  const tunnels = createTcpTunnels({ socket, connect: async () => new PassThrough() });
  tunnels.receive({ type: "tcp_open", requestId: "r", channelId: "c", host: "localhost", port: 7 });
  // Lets connect() settle first, as data for a channel that isn't registered yet would be refused.
  await setImmediate();

  let sentChunks = 0;
  let receivedBytes = 0;
  let mostHeldBytes = 0;
  while (receivedBytes < CHUNKS * CHUNK.length) {
    if (sentChunks < CHUNKS && !isPaused) {
      tunnels.receive({ type: "tcp_data", channelId: "c", data: CHUNK.toString("base64") });
      sentChunks += 1;
      mostHeldBytes = Math.max(mostHeldBytes, sentChunks * CHUNK.length - receivedBytes);
    } else {
      await setImmediate();
      const arrived = onTheirWay;
      onTheirWay = [];
      // Emptied before the callbacks run, so that a resumed channel is measured only by what it
      // sends from then on.
      socket.bufferedAmount = 0;
      for (const { text, sent } of arrived) {
        // The answer to tcp_open has no data and counts as 0 bytes.
        const { data = "" } = JSON.parse(text) as { data?: string };
        receivedBytes += Buffer.byteLength(data, "base64");
        sent?.();
      }
    }
  }
  expect(mostHeldBytes).toBeLessThan(4 * CHUNK.length);
});
