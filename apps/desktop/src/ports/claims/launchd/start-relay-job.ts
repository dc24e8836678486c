import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { within } from "@orvane/forgebay-core/time-limit";
import { DESKTOP_PROD_APP_ID } from "../../../foundation/app-identity.ts";

const RELEASE_LIMIT_MS = 2_000;

/**
 * Starts the job, and ends it when the script's input closes. That happens when this process releases the port, and
 * also when it dies.
 */
const LIFECYCLE = `
trap '"$1" bootout "$2/$3" >/dev/null 2>&1; /bin/rm -f "$4"' EXIT
trap 'exit 0' PIPE HUP INT TERM
"$1" bootstrap "$2" "$4" || exit 1
echo ready
/bin/cat >/dev/null
`;

export interface RelayJobRequest {
  /** Where the connections go, on 127.0.0.1. */
  backendPort: number;
  launchctlPath: string;
  /** The port that launchd holds. */
  port: number;
  relayPath: string;
}

export interface RelayJob {
  /** Resolves when launchd has accepted the job. That doesn't mean that it got the port. */
  ready: Promise<void>;
  /** Resolves when the job has ended, or after 2 seconds. The job then still ends by itself. */
  release(): Promise<void>;
}

/** Has launchd pass the connections of a port on, each through a relay program of its own. */
export async function startRelayJob({ launchctlPath, ...relay }: RelayJobRequest): Promise<RelayJob> {
  // A new name each time: an earlier job for the same port may still be on its way out.
  const label = `${DESKTOP_PROD_APP_ID}.localhost-port.${relay.port}.${randomBytes(6).toString("hex")}`;
  const jobFile = join(tmpdir(), `${label}.plist`);
  await writeFile(jobFile, buildRelayPlist({ ...relay, label }), { flag: "wx", mode: 0o600 });

  const domain = `gui/${process.getuid?.()}`;
  const script = ["-c", LIFECYCLE, "orvane-low-port", launchctlPath, domain, label, jobFile];
  const child = spawn("/bin/sh", script, { detached: true, env: {}, stdio: "pipe" });
  let complaint = "";
  // Handles "error" before the lines below can throw: with too many open files, the child has no pipes.
  const ended = once(child, "close").then(
    ([code, signal]) => complaint.trim() || `launchctl exited with ${code ?? signal}`,
    async (error: Error) => {
      await rm(jobFile, { force: true });
      return error.message;
    },
  );
  child.unref();
  child.stdin.on("error", () => {});
  child.stderr.setEncoding("utf8").on("data", (text) => {
    complaint += text;
  });
  const failed = ended.then((reason) => {
    throw new Error(reason);
  });
  const ready = Promise.race([once(child.stdout, "data"), failed]).then(() => {});
  // Prevents an unhandled rejection when `ready` fails while nobody awaits it.
  ready.catch(() => {});
  return {
    ready,
    async release() {
      child.stdin.end();
      await within(ended, RELEASE_LIMIT_MS);
    },
  };
}

function buildRelayPlist({
  backendPort,
  label,
  port,
  relayPath,
}: Omit<RelayJobRequest, "launchctlPath"> & { label: string }): string {
  const program = relayPath.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");
  const socket = (name: string, host: string, family: string) => `
    <key>${name}</key>
    <dict>
      <key>SockNodeName</key><string>${host}</string>
      <key>SockServiceName</key><string>${port}</string>
      <key>SockFamily</key><string>${family}</string>
    </dict>`;
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
<dict>
  <key>Label</key><string>${label}</string>
  <key>ProgramArguments</key>
  <array>
    <string>${program}</string>
    <string>--relay</string>
    <string>${backendPort}</string>
  </array>
  <key>inetdCompatibility</key><dict><key>Wait</key><false/></dict>
  <key>Sockets</key>
  <dict>${socket("LoopbackIPv4", "127.0.0.1", "IPv4")}${socket("LoopbackIPv6", "::1", "IPv6")}
  </dict>
</dict>
</plist>
`;
}
