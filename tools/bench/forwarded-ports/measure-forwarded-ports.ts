/*
 * Takes four measurements of a machine's forwarded ports. The helper processes start one after
 * another, since each needs what the earlier ones have said: the programs need the machine's host,
 * and the client needs both the machine and the programs' ports. `compare` then lets the two sides
 * take turns, and `measureTime`, `measureSpeed` and `measureRate` turn each run into milliseconds,
 * megabytes a second or connections a second.
 */
import { once } from "node:events";
import net from "node:net";
import { buildManagedDaemonControlAuthInitMessage } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { buildManagedDaemonDirectWebSocketUrl } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import { TTY_CONTROL_REQUIRED_CAPABILITIES } from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import { WebSocket } from "ws";
import { findMachines } from "../../../apps/desktop/src/main-runtime/ports/tunnel/testing.ts";
import type { Comparison } from "../print-comparison.ts";
import type { Machine } from "./machine.ts";
import type { Programs } from "./programs.ts";
import { startPart } from "./start-part.ts";
import { startSshServer } from "./start-ssh-server.ts";

/**
 * 268,435,456 bytes. The programs' process gets the same number, and its sink answers only after
 * that many bytes, so both ends must agree on it.
 */
const POURED_BYTES = 256 * 1024 ** 2;
const ROUNDS = 5;
const FIRST_BYTES = 50;
const CONNECTIONS = 500;
/** As many as a browser opens for one page. */
const CONNECTIONS_AT_ONCE = 6;
const DAEMON_URL = buildManagedDaemonDirectWebSocketUrl({
  audience: "exec",
  provider: "e2b",
  providerInstanceId: "sbx-harbor-api",
  pathname: "/ws",
});
const QUESTION = JSON.stringify(buildManagedDaemonControlAuthInitMessage(TTY_CONTROL_REQUIRED_CAPABILITIES));

/**
 * A machine's ports on localhost, with every part in a process of its own: their bytes beside those of an SSH tunnel to
 * the same programs, their connections beside bare WebSockets that the same daemon answers once.
 */
export async function measureForwardedPorts(): Promise<
  Record<"download" | "upload" | "firstByte" | "connections", Comparison>
> {
  const { said: machine, child: machineProcess } = await startPart<Machine>("machine");
  const { said: programs, child: programsProcess } = await startPart<Programs>("programs", {
    host: machine.host,
    pouredBytes: POURED_BYTES,
  });
  const { said: forwarded, child: clientProcess } = await startPart<Programs>("client", { machine, programs });
  const ssh = await startSshServer(machine.host);
  try {
    await findMachines(machine.environment);
    const greet = () => readFirstByte(forwarded.greeting);
    // The tunnel is opened before the rounds, so the time that SSH takes to connect doesn't count.
    // Both sides end at the same remote program and differ only in the local port.
    const pour = async (program: "source" | "sink", run: (localPort: number) => Promise<void>) => {
      const tunnel = await ssh.forward(programs[program]);
      return compare(
        ROUNDS,
        () => measureSpeed(() => run(forwarded[program])),
        () => measureSpeed(() => run(tunnel)),
      );
    };
    // Each await finishes before the next property is evaluated, so the four comparisons never run
    // at the same time and compete.
    return {
      firstByte: await compare(
        FIRST_BYTES,
        () => measureTime(greet),
        () => measureTime(askDaemon),
      ),
      connections: await compare(
        ROUNDS,
        () => measureRate(greet),
        () => measureRate(askDaemon),
      ),
      download: await pour("source", download),
      upload: await pour("sink", upload),
    };
  } finally {
    ssh.close();
    for (const child of [clientProcess, programsProcess, machineProcess]) if (child.connected) child.disconnect();
  }
}

/** In turns, so that both meet the same load. The first round only fills caches. */
async function compare(
  rounds: number,
  ours: () => Promise<number>,
  theirs: () => Promise<number>,
): Promise<Comparison> {
  const result: Comparison = { ours: [], theirs: [] };
  // With 5 rounds this runs six times, for 0 to 5, and dropping the first result leaves five for
  // each side.
  for (let round = 0; round <= rounds; round += 1) {
    result.ours.push(await ours());
    result.theirs.push(await theirs());
  }
  return { ours: result.ours.slice(1), theirs: result.theirs.slice(1) };
}

async function measureTime(run: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  await run();
  return performance.now() - startedAt;
}

/** In megabytes a second. */
async function measureSpeed(run: () => Promise<void>): Promise<number> {
  // Milliseconds become seconds first: 256 MB in 2,000 ms is 256 / 2 = 128.
  return POURED_BYTES / 1024 ** 2 / ((await measureTime(run)) / 1_000);
}

async function measureRate(connect: () => Promise<void>): Promise<number> {
  const startedAt = performance.now();
  // Shared by the six loops below. Checking and lowering it is one synchronous step, so no two
  // loops take the same connection and exactly 500 are made. Each loop lowers it once more when it
  // stops, which leaves it at -6.
  let left = CONNECTIONS;
  const connectOnAndOn = async () => {
    while (left-- > 0) await connect();
  };
  await Promise.all(Array.from({ length: CONNECTIONS_AT_ONCE }, connectOnAndOn));
  // 500 connections in 2,000 ms give 250 a second.
  return (CONNECTIONS * 1_000) / (performance.now() - startedAt);
}

async function readFirstByte(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  // The greeting program speaks first, so nothing has to be sent. `once` rejects if the socket
  // reports an error, so a refused connection fails the run.
  await once(socket, "data");
  socket.destroy();
}

/** The least that a tunnel could take: a connection, a question and its answer. */
async function askDaemon(): Promise<void> {
  const socket = new WebSocket(DAEMON_URL, { perMessageDeflate: false });
  socket.on("open", () => socket.send(QUESTION));
  await once(socket, "message");
  // Drops the connection without a closing handshake, which would otherwise add to the time.
  socket.terminate();
}

async function download(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  // Throws the bytes away. Without a reader the stream would stay paused, and "end" would never
  // come.
  socket.resume();
  await once(socket, "end");
}

async function upload(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  const chunk = Buffer.alloc(64 * 1024);
  // 268,435,456 / 65,536 makes exactly 4,096 writes. The total must stay a multiple of the chunk,
  // because the sink counts down to exactly zero.
  for (let sentBytes = 0; sentBytes < POURED_BYTES; sentBytes += chunk.length) {
    // Waiting here keeps unsent chunks from piling up in memory when the tunnel is slower than
    // this loop.
    if (!socket.write(chunk)) await once(socket, "drain");
  }
  // The sink answers once it has received everything. Stopping after the last write would leave
  // out bytes that are still on their way.
  await once(socket, "data");
  socket.destroy();
}
