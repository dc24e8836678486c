import { execFile } from "node:child_process";
import type { Server } from "node:net";
import { promisify } from "node:util";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { listenOnLoopbackPort } from "../../foundation/listen-on-loopback-port.ts";
import { LOG_TAG } from "../log-tag.ts";

/** On macOS, launchd alone holds the ports below. */
export const MIN_UNPRIVILEGED_PORT = 1024;
export const LOW_PORT_NEEDS_RULE_CODE = "LOW_PORT_NEEDS_RULE";
/** The probe answers in milliseconds; the first start of a new program can take macOS some seconds. */
const PROBE_LIMIT_MS = 30_000;

export interface LocalhostPortClaim {
  /** What people connect to. */
  localPort: number;
  /** True when launchd holds the port and passes its connections on to the server. */
  relayed?: true;
  /** The caller's to close, which gives the port up. */
  server: Server;
}

export interface LocalhostPortRequest {
  port: number;
  /** Whether a forwarding rule of the selected project names this local port. */
  namedByRule?: boolean;
}

export interface LocalhostPortListenerDeps {
  platform: NodeJS.Platform;
  probePath: string;
  listenThroughLaunchd(request: { port: number }): Promise<LocalhostPortClaim>;
}

type ProbeOutcome = { kind: "free" | "permission_denied" } | { kind: "in_use"; address: string };

/** Claims exactly one port of localhost, and only when no other server answers there. Take the port's lease first. */
export function createDesktopLocalhostPortListener({
  platform,
  probePath,
  listenThroughLaunchd,
}: LocalhostPortListenerDeps) {
  let isMissingLogged = false;

  return async function listenOnLocalhostPort({
    namedByRule = false,
    port,
  }: LocalhostPortRequest): Promise<LocalhostPortClaim> {
    const outcome = await probe(port);
    if (outcome.kind === "in_use") {
      throw new CodedError(`localhost:${port} is in use on ${outcome.address}.`, "EADDRINUSE");
    }
    if (outcome.kind === "permission_denied") {
      throw new CodedError(`This process may not listen on localhost:${port}.`, "EACCES");
    }
    if (platform === "darwin" && port < MIN_UNPRIVILEGED_PORT) {
      if (namedByRule) return listenThroughLaunchd({ port });
      throw new CodedError(`No forwarding rule names localhost:${port}.`, LOW_PORT_NEEDS_RULE_CODE);
    }
    return listenOnLoopbackPort({ port, strategy: "canonical_only" });
  };

  async function probe(port: number): Promise<ProbeOutcome> {
    try {
      await promisify(execFile)(probePath, [String(port)], { timeout: PROBE_LIMIT_MS, killSignal: "SIGKILL" });
      return { kind: "free" };
    } catch (error) {
      const { code, stdout = "", stderr = "" } = error as { code?: unknown; stdout?: string; stderr?: string };
      if (code === 1) return { kind: "in_use", address: stdout.trim() };
      if (code === 3) return { kind: "permission_denied" };
      // Linux itself refuses a port that any server would answer; it only doesn't say on which address.
      if (code === "ENOENT" && platform === "linux") {
        if (!isMissingLogged) console.warn(LOG_TAG, "port probe missing", { probePath });
        isMissingLogged = true;
        return { kind: "free" };
      }
      console.error(LOG_TAG, "port probe failed", { port, error: errorMessage(error) });
      const detail = stderr.trim() || errorMessage(error);
      throw new Error(`Port probe failed for localhost:${port}: ${detail}`, { cause: error });
    }
  }
}
