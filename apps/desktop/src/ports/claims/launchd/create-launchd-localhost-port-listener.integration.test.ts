/*
 * Runs the launchd listener end to end against a fake launchctl, with real sockets and a relay
 * program built for the run. A single temporary folder holds the shell wrappers, the relay, and
 * the job and PID files, so its contents show which jobs still exist. The tests cover relaying, a
 * port held elsewhere, a killed client and failing tools. Each waits at its end until no job files
 * are left, because the next one counts files in the same folder.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { buildPortProbe } from "../../../../../../tools/build-port-probe.ts";
import { resolveDesktopPortProbePath } from "../resolve-desktop-port-probe-path.ts";
import { createLaunchdLocalhostPortListener } from "./create-launchd-localhost-port-listener.ts";
import { LOOPBACK_HOSTS } from "./netstat-shows-loopback-listener.ts";

const { arch, platform } = process;
const folder = mkdtempSync(join(tmpdir(), "launchd-"));
const place = { appDir: folder, isPackaged: true, resourcesPath: folder };
/**
 * The default netstat prints nothing, which counts as no listener, so the check before the setup
 * passes unless a test swaps in another program.
 */
const programs = {
  launchctlPath: writeProgram(
    "launchctl",
    `exec '${process.execPath}' '${join(import.meta.dirname, "testing/launchctl.ts")}' '${folder}' "$@"`,
  ),
  netstatPath: writeProgram("netstat", ""),
  relayPath: resolveDesktopPortProbePath({ ...place, arch, platform }),
  // The fake launchctl is a Node.js program, which starts slowly.
  setupTimeoutMs: 60_000,
};

beforeAll(async () => {
  // The job file goes to `tmpdir()`, so this puts it where `listJobs` looks, also for the client
  // process that inherits the environment.
  vi.stubEnv("TMPDIR", folder);
  await buildPortProbe(place);
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test("data arrives unchanged by IPv4 and IPv6, and the port is free once the server has closed", async () => {
  const port = await findFreePort();
  const { localPort, relayed, server } = await createLaunchdLocalhostPortListener(programs)({ port });
  expect([localPort, relayed]).toEqual([port, true]);
  const sent = Buffer.alloc(3_000_000, "0123456789abcdef");
  server.on("connection", async (socket) => {
    // Leaving the loop would otherwise destroy the socket before the last echoed bytes are out.
    for await (const data of socket.iterator({ destroyOnReturn: false })) {
      if (!socket.write(data)) await once(socket, "drain");
      // The client never ends its side, so the byte count is what ends the loop.
      if (socket.bytesRead === sent.length) break;
    }
    socket.end();
  });
  for (const host of LOOPBACK_HOSTS) {
    const client = connect(port, host);
    client.write(sent);
    expect((await buffer(client)).equals(sent)).toBe(true);
  }

  // Replaces the echo, to show that a reset by the server reaches the client as a reset and not as
  // a normal end.
  server.removeAllListeners("connection").on("connection", (socket) => socket.resetAndDestroy());
  await expect(buffer(connect(port, "127.0.0.1"))).rejects.toMatchObject({ code: "ECONNRESET" });
  server.close();
  await once(server, "close");
  await jobsEnd();
  // launchd still listens for a moment.
  await vi.waitFor(() => expect(buffer(connect(port, "127.0.0.1"))).rejects.toMatchObject({ code: "ECONNREFUSED" }));
});

test("a port that another program holds is refused, even when launchctl reports success", async () => {
  const { port, server } = await holdTestPort("0.0.0.0");
  server.on("connection", (socket) => socket.on("error", () => {}).end());
  const listen = (changed: object) => createLaunchdLocalhostPortListener({ ...programs, ...changed })({ port });
  // The fake launchctl reports success although its listener failed. The token then reaches the
  // other server and never arrives here, so the shorter limit ends the wait.
  await expect(listen({ setupTimeoutMs: 1_500 })).rejects.toMatchObject({ code: "LOW_PORT_RELAY_FAILED" });
  server.close();

  const row = `tcp4 0 0 127.0.0.1.${port} *.* LISTEN`;
  const columns = "Proto Recv-Q Send-Q Local Address Foreign Address (state)";
  const netstatPath = writeProgram("netstat-held", `echo '${columns}'; echo '${row}'`);
  await expect(listen({ netstatPath })).rejects.toMatchObject({
    message: `localhost:${port} is already in use.`,
    code: "EADDRINUSE",
  });
  await jobsEnd();
});

test("the launchd job ends when the client is killed", async ({ signal }) => {
  const port = await findFreePort();
  const module = JSON.stringify(join(import.meta.dirname, "create-launchd-localhost-port-listener.ts"));
  const code = `const { createLaunchdLocalhostPortListener: create } = await import(${module});
    await create(${JSON.stringify(programs)})({ port: ${port} });
    console.log("listening");`;
  using client = spawn(process.execPath, ["-e", code], { signal, killSignal: "SIGKILL", stdio: ["ignore", "pipe", 2] });
  client.on("error", () => {});
  await once(client.stdout!, "data");
  // One plist from the listener and one PID file from the fake launchctl.
  expect(listJobs()).toHaveLength(2);
  // SIGKILL leaves the client no chance to release the job. Its death closes the input of the
  // detached shell script, whose exit trap then boots the job out.
  client.kill("SIGKILL");
  await jobsEnd();
});

test("failures are reported, and leave no job behind", async () => {
  const port = await findFreePort();
  // Succeeds for `bootout`, which the exit trap still calls. For `bootstrap`, its stderr text
  // becomes the end of the expected message.
  const refusing = writeProgram("refusing", `[ $1 = bootout ] || { echo "Bootstrap failed: 5" >&2; exit 5; }`);
  const listen = (changed: object) => createLaunchdLocalhostPortListener({ ...programs, ...changed })({ port });
  await expect(listen({ launchctlPath: refusing })).rejects.toMatchObject({
    message: `launchd could not hold localhost:${port}: Bootstrap failed: 5`,
    code: "LOW_PORT_RELAY_FAILED",
  });
  await expect(listen({ netstatPath: "/nowhere" })).rejects.toMatchObject({ code: "LOW_PORT_RELAY_FAILED" });
  await jobsEnd();
});

function writeProgram(name: string, script: string): string {
  const path = join(folder, name);
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}

/** The job file and the PID file of each job. */
function listJobs(): string[] {
  return readdirSync(folder).filter((name) => /\.(plist|pid)$/.test(name));
}

async function jobsEnd(): Promise<void> {
  await vi.waitFor(() => expect(listJobs()).toEqual([]));
}

async function findFreePort(): Promise<number> {
  const { port, server } = await holdTestPort("127.0.0.1");
  server.close();
  // Without this wait, this process could still hold the port when the listener tries it.
  await once(server, "close");
  return port;
}
