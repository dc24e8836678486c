import { CodedError } from "@orvane/forgebay-core/coded-error";
import { probeLoopback } from "../../foundation/listen-on-loopback-port.ts";
import type { ProbePort } from "./create-port-probe.ts";

export const EDITOR_PORT_CODE = "EDITOR_PORT";

/** For how long a port isn't free after a server was seen there: people's own restart whenever a file is saved. */
const RESTART_MS = 10_000;

/** `isAwaited` has it look anew, however recent the last refusal is, and wait for no server to come back. */
export type CheckLocalhostPort = (port: number, options?: { isAwaited?: boolean }) => Promise<void>;

interface Refusal {
  reason: unknown;
  lookedAt: number;
  /** When a server was last seen there, which may come back. */
  serverAt: number;
}

/**
 * Fails for a port that can't be had now, and takes nothing for it. Taken ports are tried again every second, so whoever
 * wants one asks here before anything that costs more. Only a claim tells for sure that a port is free.
 */
export function createLocalhostPortCheck({
  editorPorts,
  platform,
  probePort,
  signInPorts,
}: {
  /** Those on which this client, or another one, shows the machines' editors. */
  editorPorts: readonly number[];
  platform: NodeJS.Platform;
  probePort: ProbePort;
  /** Those on which this client itself listens for a while. No server restarts there. */
  signInPorts: readonly number[];
}): CheckLocalhostPort {
  /** For how long a look counts. On macOS, each starts a program. */
  const lookMs = platform === "darwin" ? RESTART_MS : 0;
  const refusals = new Map<number, Refusal>();
  const looks = new Map<number, Promise<void>>();

  return async function checkLocalhostPort(port, { isAwaited = false } = {}) {
    if (editorPorts.includes(port)) throw new CodedError(`localhost:${port} is the editor's.`, EDITOR_PORT_CODE);
    const last = refusals.get(port);
    if (last && !isAwaited && performance.now() - last.lookedAt < lookMs) throw last.reason;
    // Two looks at a time would take each other for a server.
    const look = looks.get(port) ?? lookAt(port).finally(() => looks.delete(port));
    looks.set(port, look);
    await look;
    const refusal = refusals.get(port);
    if (refusal && !isAwaited) throw refusal.reason;
  };

  /** Fails for a taken port. A free one keeps its refusal for as long as its server may come back. */
  async function lookAt(port: number): Promise<void> {
    const last = refusals.get(port);
    try {
      // macOS lets a listener stand beside a server on all addresses, and leads the server's clients to it.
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
    // Nobody may have looked for hours, as while another machine was selected: that server is gone.
    if (last && lookedAt - last.serverAt < lookMs + RESTART_MS) refusals.set(port, { ...last, lookedAt });
  }
}

async function tryToListen(port: number): Promise<void> {
  // Most servers answer on IPv4. Asked first, it spares people's clients a moment in which ::1 seems to answer.
  for (const host of ["127.0.0.1", "::1"] as const) {
    const answer = await probeLoopback(port, host);
    if (answer === "unavailable") throw new CodedError(`localhost:${port} is in use.`, "EADDRINUSE");
    if (answer === "permission_denied") {
      throw new CodedError(`This process may not listen on localhost:${port}.`, "EACCES");
    }
  }
}
