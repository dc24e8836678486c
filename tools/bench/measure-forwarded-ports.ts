/*
 * Measures the client's port forwarding against direct connections to the same servers. A forked
 * process reports its host, ports and token in its first message; the forwards are built from
 * these, and each round then runs one measurement through the tunnel and one past it. First-byte
 * results are milliseconds, the other two are rates, so a lower value is better only for the
 * first.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import net from "node:net";
import { fileURLToPath } from "node:url";
import { createForwards } from "../../apps/desktop/src/main-runtime/ports/tunnel/testing.ts";
import type { MachineSide } from "./machine-side.ts";
import type { Comparison } from "./print-comparison.ts";

export const POURED_BYTES = 256 * 1024 ** 2;
const ROUNDS = 5;
const GREETINGS = 50;

/** A machine's ports on localhost beside plain connections to the same servers, which run in another process. */
export async function measureForwardedPorts(): Promise<Record<"download" | "upload" | "firstByte", Comparison>> {
  // The client logs every call; here only the numbers count.
  const { info } = console;
  console.info = () => {};
  const machine = fork(fileURLToPath(new URL("machine-side.ts", import.meta.url)));
  try {
    const [side] = (await once(machine, "message")) as [MachineSide];
    const { host, ports, token } = side;
    const forwards = await createForwards(side, token);
    // Forwards the port once, before the rounds, so setting up the forward is not part of any
    // value. Each run gets a new socket and owns it.
    const compare = async (port: number, rounds: number, run: (socket: net.Socket) => Promise<number>) => {
      const localPort = await forwards.forward(port);
      const result: Comparison = { ours: [], theirs: [] };
      for (let round = 0; round < rounds; round += 1) {
        result.ours.push(await run(net.connect({ port: localPort, host: "127.0.0.1" })));
        result.theirs.push(await run(net.connect({ port, host })));
      }
      return result;
    };
    // The awaits in this literal run one after another, so the three measurements don't compete
    // for the machine.
    const measured = {
      firstByte: await compare(ports.greeting, GREETINGS, measureFirstByte),
      download: await compare(ports.source, ROUNDS, measureDownload),
      upload: await compare(ports.sink, ROUNDS, measureUpload),
    };
    await forwards.close();
    return measured;
  } finally {
    console.info = info;
    // Disconnecting a channel that is already closed raises an error, which would hide the one
    // that led here.
    if (machine.connected) machine.disconnect();
  }
}

/**
 * The socket is still connecting when the clock starts, so the value includes the wait for the
 * connection.
 */
async function measureFirstByte(socket: net.Socket): Promise<number> {
  const startedAt = performance.now();
  await once(socket, "data");
  socket.destroy();
  return performance.now() - startedAt;
}

async function measureDownload(socket: net.Socket): Promise<number> {
  const startedAt = performance.now();
  // Reads and discards the data; without a reader the stream would stay paused and never end.
  socket.resume();
  await once(socket, "end");
  return megabytesPerSecond(startedAt);
}

async function measureUpload(socket: net.Socket): Promise<number> {
  const startedAt = performance.now();
  const chunk = Buffer.alloc(64 * 1024);
  for (let sentBytes = 0; sentBytes < POURED_BYTES; sentBytes += chunk.length) {
    // Waiting for `drain` keeps the unsent data from piling up in memory when the receiver is
    // slower.
    if (!socket.write(chunk)) await once(socket, "drain");
  }
  // A finished `write` only means that the data was handed over, so the clock runs until the other
  // side answers.
  await once(socket, "data");
  socket.destroy();
  return megabytesPerSecond(startedAt);
}

function megabytesPerSecond(startedAt: number): number {
  // 256 MiB in 2,000 ms give 256 / 2 = 128.
  return POURED_BYTES / 1024 ** 2 / ((performance.now() - startedAt) / 1_000);
}
