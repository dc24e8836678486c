import { once } from "node:events";
import net from "node:net";
import { buildManagedDaemonControlAuthInitMessage } from "@orvane/forgebay-core/machine-protocols/control-auth-messages";
import { buildManagedDaemonDirectWebSocketUrl } from "@orvane/forgebay-core/machine-protocols/daemon-address";
import { TTY_CONTROL_REQUIRED_CAPABILITIES } from "@orvane/forgebay-core/machine-protocols/tty-control-protocol";
import { WebSocket } from "ws";
import { findMachines } from "../../../apps/desktop/src/ports/tunnel/testing.ts";
import { type Comparison, compareInTurns, measureTime } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";
import type { Machine } from "../forwarded-ports/machine.ts";
import type { Programs } from "../forwarded-ports/programs.ts";
import { startPart } from "../forwarded-ports/start-part.ts";
import { startSshServer } from "../start-ssh-server.ts";

const MEGABYTES = 256;
const POURED_BYTES = MEGABYTES * 1024 ** 2;
const CONNECTIONS = 500;
/** Browsers open this many connections for a page. */
const CONNECTIONS_AT_ONCE = 6;
const DAEMON_URL = buildManagedDaemonDirectWebSocketUrl({
  audience: "exec",
  provider: "e2b",
  providerInstanceId: "sbx-harbor-api",
  pathname: "/ws",
});
const QUESTION = JSON.stringify(buildManagedDaemonControlAuthInitMessage(TTY_CONTROL_REQUIRED_CAPABILITIES));

export const download: Figure = {
  name: "Bytes from a machine's port",
  peer: "ssh -L",
  rate: { amount: MEGABYTES, unit: "MB/s" },
  aim: { ratio: 1 },
  measure: () => comparePours("source", readAll),
};

export const upload: Figure = {
  name: "Bytes to a machine's port",
  peer: "ssh -L",
  rate: { amount: MEGABYTES, unit: "MB/s" },
  // Less than SSH, as the bytes travel as base64 in JSON.
  aim: { ratio: 0.6 },
  measure: () => comparePours("sink", writeAll),
};

export const firstByte: Figure = {
  name: "First byte from a machine's port",
  peer: "a bare WebSocket",
  // Longer than a WebSocket alone, as the client first fetches a grant for each connection.
  aim: { ratio: 2 },
  measure: () => compareConnections(50, (connect) => connect()),
};

export const connections: Figure = {
  name: "Connections to a machine's port",
  peer: "bare WebSockets",
  rate: { amount: CONNECTIONS, unit: "per s" },
  aim: { ratio: 0.5 },
  measure: () =>
    compareConnections(5, async (connect) => {
      let left = CONNECTIONS;
      const connectOnAndOn = async () => {
        while (left-- > 0) await connect();
      };
      await Promise.all(Array.from({ length: CONNECTIONS_AT_ONCE }, connectOnAndOn));
    }),
};

/** Compares the forwarded port's throughput with that of an SSH tunnel to the same program. */
function comparePours(program: "source" | "sink", pour: (localPort: number) => Promise<void>): Promise<Comparison> {
  return withForwardedPorts(async ({ forwarded, host, programs }) => {
    using ssh = await startSshServer(host);
    const tunnel = await ssh.forward(programs[program]);
    return await compareInTurns(
      5,
      () => measureTime(() => pour(forwarded[program])),
      () => measureTime(() => pour(tunnel)),
    );
  });
}

/** Compares connections to the forwarded port with bare WebSockets to the same daemon that get one answer each. */
function compareConnections(runs: number, run: (connect: () => Promise<void>) => Promise<void>): Promise<Comparison> {
  return withForwardedPorts(({ forwarded }) =>
    compareInTurns(
      runs,
      () => measureTime(() => run(() => readFirstByte(forwarded.greeting))),
      () => measureTime(() => run(askDaemon)),
    ),
  );
}

/** The machine, its programs and the client each run in a process of their own. */
async function withForwardedPorts(
  compare: (ports: { forwarded: Programs; host: string; programs: Programs }) => Promise<Comparison>,
): Promise<Comparison> {
  using machine = await startPart<Machine>("machine");
  const { host } = machine.said;
  using programs = await startPart<Programs>("programs", { host, pouredBytes: POURED_BYTES });
  using client = await startPart<Programs>("client", { machine: machine.said, programs: programs.said });
  await findMachines(machine.said.environment);
  return await compare({ forwarded: client.said, host, programs: programs.said });
}

async function readFirstByte(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  await once(socket, "data");
  socket.destroy();
}

/** Does the least that any tunnel has to do: opens a connection, sends a request and waits for the response. */
async function askDaemon(): Promise<void> {
  const socket = new WebSocket(DAEMON_URL, { perMessageDeflate: false });
  socket.on("open", () => socket.send(QUESTION));
  await once(socket, "message");
  socket.terminate();
}

async function readAll(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  socket.resume();
  await once(socket, "end");
}

async function writeAll(port: number): Promise<void> {
  const socket = net.connect(port, "127.0.0.1");
  const chunk = Buffer.alloc(64 * 1024);
  for (let sentBytes = 0; sentBytes < POURED_BYTES; sentBytes += chunk.length) {
    if (!socket.write(chunk)) await once(socket, "drain");
  }
  await once(socket, "data");
  socket.destroy();
}
