import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { findTestPort } from "@orvane/forgebay-core/testing/find-test-port";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { afterAll, afterEach, expect, test, vi } from "vitest";
import { buildPortProbe } from "../../../../../tools/build-port-probe.ts";
import { probeLoopback } from "../../foundation/listen-on-loopback-port.ts";
import {
  createDesktopLocalhostPortListener,
  type LocalhostPortListenerDeps,
} from "./create-desktop-localhost-port-listener.ts";
import { createPortProbe } from "./create-port-probe.ts";
import { resolveDesktopPortProbePath } from "./resolve-desktop-port-probe-path.ts";

const { arch, platform } = process;
const folder = mkdtempSync(join(tmpdir(), "port-probe-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
afterEach(() => vi.restoreAllMocks());

const place = { appDir: folder, isPackaged: true, resourcesPath: folder };
// Building and resolving use the same `place`, laid out as a packaged app, so the path below leads
// to the program built here.
await buildPortProbe(place);
const realProbe = resolveDesktopPortProbePath({ ...place, arch, platform });

test.each(["0.0.0.0", "::", "127.0.0.1", "::1"])(
  "a port in use on %s is refused with that address, and can be claimed once the server ends",
  async (host) => {
    // The listener itself binds a loopback address, which a server on another address need not
    // hinder. The probe has to find these servers and name their address.
    const { port, server: other } = await holdTestPort(host);
    const listenOnLocalhostPort = createListener({ probePath: realProbe });
    await expect(listenOnLocalhostPort({ port })).rejects.toMatchObject({
      message: `localhost:${port} is in use on ${host}.`,
      code: "EADDRINUSE",
    });
    other.close();
    // `close` returns before the server has ended; the port can be claimed after the event.
    await once(other, "close");
    const claim = await listenOnLocalhostPort({ port });
    claim.server.close();
    expect(claim.localPort).toBe(port);
  },
);

test("a claimed port is held on both loopback addresses until it is released", async () => {
  const port = await findTestPort();
  const { server } = await createListener({ probePath: realProbe })({ port });
  // The greeting shows which server answered, so the loop proves that this one server serves both
  // addresses.
  server.on("connection", (socket) => socket.end("ours"));
  for (const host of ["127.0.0.1", "::1"]) {
    const other = createServer().listen(port, host);
    expect((await once(other, "error"))[0]).toMatchObject({ code: "EADDRINUSE" });
    expect(await text(connect(port, host))).toBe("ours");
  }
  // The claim offers a single server, so closing it must free the IPv6 address as well.
  server.close();
  for (const host of ["127.0.0.1", "::1"] as const) expect(await probeLoopback(port, host)).toBe("available");
});

// An exit code of 3 is an answer: the process may not listen. With 2, the probe itself has failed,
// and its error output becomes the message. The last script kills its own shell, which leaves
// neither an exit code nor any output.
test.each([
  ["exit 3", { message: "This process may not listen on localhost:9.", code: "EACCES" }],
  ["echo out of memory >&2; exit 2", { message: "Port probe failed for localhost:9: out of memory" }],
  ["kill -9 $$", { message: expect.stringMatching(/^Port probe failed for localhost:9: Command failed/) }],
])("no port can be claimed while the probe ends with '%s'", async (script, failure) => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  // Port 9 is not opened: the probe comes first, and its failure ends the claim.
  await expect(createListener({ probePath: writeProbe(script) })({ port: 9 })).rejects.toMatchObject(failure);
  // A refusal that the probe reports properly isn't logged; a failure of the probe is, once.
  expect(log).toHaveBeenCalledTimes(script === "exit 3" ? 0 : 1);
});

test("without the probe, Linux still refuses taken ports, and macOS claims none", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  vi.spyOn(console, "error").mockReturnValue();
  const probePath = join(folder, "missing");
  const { port, server: other } = await holdTestPort("0.0.0.0");
  const claim = createListener({ probePath, platform: "linux" });
  if (platform === "linux") await expect(claim({ port })).rejects.toMatchObject({ code: "EADDRINUSE" });
  other.close();
  await once(other, "close");
  const { server } = await claim({ port });
  server.close();
  // The same missing probe ends the claim here, although the port is free by now: on macOS, there
  // is no fallback.
  await expect(createListener({ probePath, platform: "darwin" })({ port })).rejects.toThrow(
    `Port probe failed for localhost:${port}: spawn`,
  );
});

test("on macOS, a port below 1024 is claimed through launchd, and only if a rule names it", async () => {
  const relayed = { localPort: 80, relayed: true as const, server: createServer() };
  const listenThroughLaunchd = vi.fn(async () => relayed);
  const claim = createListener({ platform: "darwin", probePath: writeProbe("exit 0"), listenThroughLaunchd });
  // The probe reports the port as free, so the missing rule alone causes this refusal.
  await expect(claim({ port: 80 })).rejects.toMatchObject({
    message: "No forwarding rule names localhost:80.",
    code: "LOW_PORT_NEEDS_RULE",
  });
  expect(listenThroughLaunchd).not.toHaveBeenCalled();
  expect(await claim({ port: 80, namedByRule: true })).toBe(relayed);

  // Exit code 1 means in use, with the address on standard output. Even a port named by a rule
  // would stop here, as the probe is asked before launchd.
  const taken = createListener({ platform: "darwin", probePath: writeProbe("echo ::; exit 1"), listenThroughLaunchd });
  await expect(taken({ port: 80 })).rejects.toMatchObject({ message: "localhost:80 is in use on ::." });
});

function createListener({
  listenThroughLaunchd = () => Promise.reject(new Error("There is no launchd.")),
  ...probe
}: Partial<LocalhostPortListenerDeps> & { probePath: string }) {
  // A platform passed by the test replaces the real one, for the listener and the probe alike.
  const deps = { platform, ...probe };
  return createDesktopLocalhostPortListener({ ...deps, listenThroughLaunchd, probePort: createPortProbe(deps) });
}

function writeProbe(script: string): string {
  // A folder for each script lets the file name stay the same, and `afterAll` removes them
  // together with `folder`.
  const path = join(mkdtempSync(join(folder, "stub-")), "port-probe");
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}
