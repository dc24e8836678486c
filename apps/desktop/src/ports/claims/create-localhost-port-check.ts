import { CodedError } from "@orvane/forgebay-core/coded-error";
import { probeLoopback } from "../../foundation/listen-on-loopback-port.ts";
import type { ProbePort } from "./create-port-probe.ts";

export const EDITOR_PORT_CODE = "EDITOR_PORT";

/** For how long a refusal counts where it takes a program to hear it. */
const REFUSAL_MS = 10_000;

/** `isAwaited` has it look anew, however recent the last refusal is. */
export type CheckLocalhostPort = (port: number, options?: { isAwaited?: boolean }) => Promise<void>;

/**
 * Fails for a port that can't be had now, and takes nothing for it. Taken ports are tried again every second, so whoever
 * wants one asks here before anything that costs more. Only a claim tells for sure that a port is free.
 */
export function createLocalhostPortCheck({
  editorPorts,
  platform,
  probePort,
}: {
  /** Those on which this client, or another one, shows the machines' editors. */
  editorPorts: readonly number[];
  platform: NodeJS.Platform;
  probePort: ProbePort;
}): CheckLocalhostPort {
  const refusals = new Map<number, { reason: unknown; at: number }>();

  return async function checkLocalhostPort(port, { isAwaited = false } = {}) {
    if (editorPorts.includes(port)) throw new CodedError(`localhost:${port} is the editor's.`, EDITOR_PORT_CODE);
    if (platform !== "darwin") return tryToListen(port);
    // macOS lets a look of that kind happen beside a server on all addresses, and leads the server's clients to it.
    const refusal = refusals.get(port);
    if (refusal && !isAwaited && performance.now() - refusal.at < REFUSAL_MS) throw refusal.reason;
    refusals.delete(port);
    try {
      await probePort(port);
    } catch (reason) {
      refusals.set(port, { reason, at: performance.now() });
      throw reason;
    }
  };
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
