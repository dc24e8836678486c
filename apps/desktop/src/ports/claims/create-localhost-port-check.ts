import { CodedError } from "@orvane/forgebay-core/coded-error";
import { probeLoopback } from "../../foundation/listen-on-loopback-port.ts";

export const EDITOR_PORT_CODE = "EDITOR_PORT";

/**
 * Fails for a port that can't be had now, and takes nothing for it. Taken ports are tried again every second, so whoever
 * wants one asks here before anything that costs more. Only a claim tells for sure that a port is free.
 */
export function createLocalhostPortCheck({
  editorPorts,
  platform,
}: {
  /** Those on which this client, or another one, shows the machines' editors. */
  editorPorts: readonly number[];
  platform: NodeJS.Platform;
}) {
  return async function checkLocalhostPort(port: number): Promise<void> {
    if (editorPorts.includes(port)) throw new CodedError(`localhost:${port} is the editor's.`, EDITOR_PORT_CODE);
    // Most servers answer on IPv4. Asked first, it spares people's clients a moment in which ::1 seems to answer.
    for (const host of ["127.0.0.1", "::1"] as const) {
      const answer = await probeLoopback(port, host);
      if (answer === "unavailable") throw new CodedError(`localhost:${port} is in use.`, "EADDRINUSE");
      // On macOS, launchd may still have it.
      if (answer === "permission_denied" && platform !== "darwin") {
        throw new CodedError(`This process may not listen on localhost:${port}.`, "EACCES");
      }
    }
  };
}
