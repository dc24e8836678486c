import { CodedError } from "@orvane/forgebay-core/coded-error";
import { probeLoopback } from "../../foundation/listen-on-loopback-port.ts";
import type { ProbePort } from "./create-port-probe.ts";

export const EDITOR_PORT_CODE = "EDITOR_PORT";

/**
 * How long a port counts as taken after a server was last seen there: people's own servers restart whenever a file is
 * saved.
 */
const RESTART_MS = 10_000;

/**
 * With `isAwaited`, only the port's state at this moment counts: a port that is free now passes, even if its last
 * server may be restarting.
 */
export type CheckLocalhostPort = (port: number, options?: { isAwaited?: boolean }) => Promise<void>;

interface Refusal {
  reason: unknown;
  lookedAt: number;
  /** When a server was last seen on the port. It may be restarting. */
  serverAt: number;
}

/**
 * Fails for a port that can't be claimed now, without claiming it. Taken ports are retried every second, so this cheap
 * check comes before anything that costs more. Only a claim proves that a port is free.
 */
export function createLocalhostPortCheck({
  editorPorts,
  platform,
  probePort,
  signInPorts,
}: {
  /** Ports on which this client, or another one, shows the machines' editors. */
  editorPorts: readonly number[];
  platform: NodeJS.Platform;
  probePort: ProbePort;
  /** Ports on which this client itself listens during sign-ins. If one is taken, no server is assumed there. */
  signInPorts: readonly number[];
}): CheckLocalhostPort {
  /** How long a refusal is reused: only on macOS, where each check starts a program. */
  const lookMs = platform === "darwin" ? RESTART_MS : 0;
  const refusals = new Map<number, Refusal>();
  const looks = new Map<number, Promise<void>>();

  return async function checkLocalhostPort(port, { isAwaited = false } = {}) {
    if (editorPorts.includes(port)) throw new CodedError(`localhost:${port} is the editor's.`, EDITOR_PORT_CODE);
    const last = refusals.get(port);
    if (last && !isAwaited && performance.now() - last.lookedAt < lookMs) throw last.reason;
    // Shares a running check: two at once would mistake each other's listener for a server.
    const look = looks.get(port) ?? lookAt(port).finally(() => looks.delete(port));
    looks.set(port, look);
    await look;
    const refusal = refusals.get(port);
    if (refusal && !isAwaited) throw refusal.reason;
  };

  /** Fails for a taken port. If the port is free, keeps the last refusal while the server may still be restarting. */
  async function lookAt(port: number): Promise<void> {
    const last = refusals.get(port);
    try {
      // Doesn't listen on macOS: that succeeds even beside a server on all addresses, and would take its connections.
      await (platform === "darwin" ? probePort(port) : tryToListen(port));
    } catch (reason) {
      const lookedAt = performance.now();
      const isServer = (reason as { code?: unknown }).code === "EADDRINUSE" && !signInPorts.includes(port);
      refusals.set(port, {
        reason,
        lookedAt,
        serverAt: isServer ? lookedAt : (last?.serverAt ?? Number.NEGATIVE_INFINITY),
      });
      throw reason;
    }
    refusals.delete(port);
    const lookedAt = performance.now();
    // If the server was last seen hours ago, before another machine was selected, it isn't restarting.
    if (last && lookedAt - last.serverAt < lookMs + RESTART_MS) refusals.set(port, { ...last, lookedAt });
  }
}

async function tryToListen(port: number): Promise<void> {
  // Most servers listen on IPv4. Trying that first avoids a brief listener on ::1, which could get the server's
  // connections.
  for (const host of ["127.0.0.1", "::1"] as const) {
    const answer = await probeLoopback(port, host);
    if (answer === "unavailable") throw new CodedError(`localhost:${port} is in use.`, "EADDRINUSE");
    if (answer === "permission_denied") {
      throw new CodedError(`This process may not listen on localhost:${port}.`, "EACCES");
    }
  }
}
