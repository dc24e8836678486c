import type { Server } from "node:net";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { answerOnIpv6Loopback, listenOnLoopbackPort } from "../../foundation/listen-on-loopback-port.ts";
import type { ProbePort } from "./create-port-probe.ts";

/** On macOS, only launchd can listen on ports below this one. */
export const MIN_UNPRIVILEGED_PORT = 1024;
export const LOW_PORT_NEEDS_RULE_CODE = "LOW_PORT_NEEDS_RULE";

export interface LocalhostPortClaim {
  /** The port to which people connect. */
  localPort: number;
  /** True when launchd holds the port and passes its connections on to the server. */
  relayed?: true;
  /** The caller closes it to release the port. */
  server: Server;
}

export interface LocalhostPortRequest {
  port: number;
  /** Whether a forwarding rule of the selected project names this local port. */
  namedByRule?: boolean;
}

export interface LocalhostPortListenerDeps {
  listenThroughLaunchd(request: { port: number }): Promise<LocalhostPortClaim>;
  platform: NodeJS.Platform;
  probePort: ProbePort;
}

/** Claims exactly one port of localhost, and only when no other server answers there. Take the port's lease first. */
export function createDesktopLocalhostPortListener({
  listenThroughLaunchd,
  platform,
  probePort,
}: LocalhostPortListenerDeps) {
  return async function listenOnLocalhostPort({
    namedByRule = false,
    port,
  }: LocalhostPortRequest): Promise<LocalhostPortClaim> {
    await probePort(port);
    if (platform === "darwin" && port < MIN_UNPRIVILEGED_PORT) {
      if (namedByRule) return listenThroughLaunchd({ port });
      throw new CodedError(`No forwarding rule names localhost:${port}.`, LOW_PORT_NEEDS_RULE_CODE);
    }
    const claim = await listenOnLoopbackPort({ port, strategy: "canonical_only" });
    await answerOnIpv6Loopback(claim.server, port);
    return claim;
  };
}
