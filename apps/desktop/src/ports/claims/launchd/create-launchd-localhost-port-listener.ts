import { execFile } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { type AddressInfo, connect } from "node:net";
import { promisify } from "node:util";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import type { LocalhostPortClaim } from "../create-desktop-localhost-port-listener.ts";
import { LOOPBACK_HOSTS, netstatShowsLoopbackListener } from "./netstat-shows-loopback-listener.ts";
import { RelayedServer } from "./relayed-server.ts";
import { startRelayJob } from "./start-relay-job.ts";
import { type TokenWatch, watchForTokens } from "./watch-for-tokens.ts";

export const LOW_PORT_RELAY_FAILED_CODE = "LOW_PORT_RELAY_FAILED";

const SETUP_LIMIT_MS = 3_000;
const NETSTAT_LIMITS = { timeout: 2_000, killSignal: "SIGKILL", maxBuffer: 16 * 1024 * 1024 } as const;

export interface LaunchdLocalhostPortListenerOptions {
  /** `port-probe`, which launchd starts for each connection. */
  relayPath: string;
  launchctlPath?: string;
  netstatPath?: string;
  setupTimeoutMs?: number;
}

/**
 * Has launchd hold a port that this user may not listen on, and pass its connections on to a server of this process.
 * Take the port's lease first.
 */
export function createLaunchdLocalhostPortListener({
  relayPath,
  launchctlPath = "/bin/launchctl",
  netstatPath = "/usr/sbin/netstat",
  setupTimeoutMs = SETUP_LIMIT_MS,
}: LaunchdLocalhostPortListenerOptions) {
  return async function listenThroughLaunchd({ port }: { port: number }): Promise<LocalhostPortClaim> {
    await assertUnoccupied(port);
    const server = new RelayedServer();
    const tokens = watchForTokens(server);
    try {
      await setUp(server, tokens, port);
    } catch (error) {
      server.on("connection", (socket) => socket.destroy());
      tokens.stop();
      server.close();
      await once(server, "close");
      // Our own job is gone, so any listener that is left belongs to another program.
      await assertUnoccupied(port);
      throw createRelayFailure(port, error);
    }
    // Closes the connections that came during the setup, since nothing has served them.
    tokens.stop();
    return { localPort: port, relayed: true, server };
  };

  async function setUp(server: RelayedServer, tokens: TokenWatch, port: number): Promise<void> {
    server.listen(0, "127.0.0.1");
    await once(server, "listening");
    const { port: backendPort } = server.address() as AddressInfo;
    const job = await startRelayJob({ backendPort, launchctlPath, port, relayPath });
    server.releaseJob = job.release;
    const deadline = AbortSignal.timeout(setupTimeoutMs);
    await untilAborted(job.ready, deadline);
    for (const host of LOOPBACK_HOSTS) await proveTokenReachesServer({ deadline, host, port, tokens });
  }

  /** Reads netstat's list, since a test connection would disturb a server on the port. */
  async function assertUnoccupied(port: number): Promise<void> {
    let isHeld: boolean;
    try {
      const { stdout } = await promisify(execFile)(netstatPath, ["-an", "-p", "tcp"], NETSTAT_LIMITS);
      isHeld = netstatShowsLoopbackListener(stdout, port);
    } catch (error) {
      throw createRelayFailure(port, error);
    }
    if (isHeld) throw new CodedError(`localhost:${port} is already in use.`, "EADDRINUSE");
  }
}

interface Proof {
  deadline: AbortSignal;
  host: string;
  port: number;
  tokens: TokenWatch;
}

/** Proves that the port reaches this server: launchctl reports success even when another program has the port. */
async function proveTokenReachesServer({ deadline, host, port, tokens }: Proof): Promise<void> {
  const token = randomBytes(16).toString("hex");
  const arrived = tokens.expect(token);
  const socket = connect(port, host);
  try {
    const failed = new Promise<never>((_resolve, reject) => socket.on("error", reject));
    socket.write(token);
    await untilAborted(Promise.race([arrived, failed]), deadline);
  } finally {
    socket.destroy();
  }
}

function createRelayFailure(port: number, cause: unknown): Error {
  const message = `launchd could not hold localhost:${port}: ${errorMessage(cause)}`;
  return new CodedError(message, LOW_PORT_RELAY_FAILED_CODE, { cause });
}
