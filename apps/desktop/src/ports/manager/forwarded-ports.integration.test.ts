/*
 * Runs the port forward manager end to end, with a started service, real HTTP servers and real
 * localhost ports. Setup starts the service, builds the tunnel adapter on it and then the manager
 * on that adapter. The test selects machines in turn and fetches from localhost to see which one
 * answers. The variables below are shared and are assigned only in the setup, and the teardown
 * ends things in the opposite order.
 */
import { mkdtempSync, rmSync } from "node:fs";
import http from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findTestPort } from "@orvane/forgebay-core/testing/find-test-port";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Service, startService } from "../../../../../tools/service/src/service.ts";
import { createDesktopLocalhostPortListener } from "../claims/create-desktop-localhost-port-listener.ts";
import { createLocalhostPortCheck } from "../claims/create-localhost-port-check.ts";
import { createPortProbe } from "../claims/create-port-probe.ts";
import { resolveDesktopPortProbePath } from "../claims/resolve-desktop-port-probe-path.ts";
import { createForwards } from "../tunnel/testing.ts";
import {
  createDesktopPortForwardManager,
  type DesktopPortForwardManager,
} from "./create-desktop-port-forward-manager.ts";
import { buildContext } from "./testing.ts";

const appDir = join(import.meta.dirname, "../../../..");
const runtimeDir = mkdtempSync(join(tmpdir(), "forwards-"));
const servers: http.Server[] = [];
let service: Service;
let forwards: Awaited<ReturnType<typeof createForwards>>;
let manager: DesktopPortForwardManager;

beforeAll(async () => {
  for (const level of ["debug", "info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startService();
  forwards = await createForwards(service, service.control.sessions.start("user_mira").token);
  const { arch, platform } = process;
  const probePath = resolveDesktopPortProbePath({ appDir, arch, isPackaged: false, platform, resourcesPath: "" });
  const probePort = createPortProbe({ platform, probePath });
  manager = createDesktopPortForwardManager({
    checkLocalhostPort: createLocalhostPortCheck({ editorPorts: [], platform, probePort, signInPorts: [] }),
    listenOnLocalhostPort: createDesktopLocalhostPortListener({
      listenThroughLaunchd: () => Promise.reject(new Error("There is no launchd here.")),
      platform,
      probePort,
    }),
    openProxySocket: forwards.adapter.openProxySocket,
    portDiscovery: forwards.adapter,
    resolveRuntimeDir: () => runtimeDir,
  });
});
afterAll(async () => {
  manager?.prepareForQuit();
  // Resolves after the work that the manager has queued, so the runtime directory is still there
  // while ports are freed. The optional calls cover a setup that failed halfway.
  await manager?.setSuppressedRemotePorts([65_535]);
  for (const server of servers) server.close();
  await forwards?.close();
  await service?.close();
  rmSync(runtimeDir, { recursive: true, force: true });
});

test("localhost follows the selected machine, on the ports of its own servers", async () => {
  const port = await findTestPort();
  // Both machines serve the same port number, each on its own address, so only the response body
  // tells which one answered.
  for (const alias of ["harbor-api", "tidewatch"]) await serve(alias, port);
  for (const alias of ["harbor-api", "tidewatch", "harbor-api"]) {
    // The instance id is passed because the default prefix of buildContext, "i-", doesn't match
    // the "inst-" ids used here.
    await manager.setSelectedRuntimeContext(buildContext(alias, {}, `inst-${alias}`));
    // Polls, since localhost may still refuse or lead to the previous machine for a moment.
    await vi.waitFor(async () => expect(await get(port)).toBe(alias));
  }
  await manager.setSelectedRuntimeContext(null);
  await expect(get(port)).rejects.toThrow("fetch failed");
});

/** Starts a server on a machine, and reports its port to the service. */
async function serve(alias: string, port: number): Promise<void> {
  const instanceId = `inst-${alias}`;
  // Closing each connection makes every fetch open a new one, so no answer comes through a
  // connection made for the previous machine.
  const server = http.createServer((_request, response) => response.setHeader("connection", "close").end(alias));
  servers.push(server);
  await new Promise<void>((resolve) =>
    server.listen(port, service.control.machines.addressOf({ instanceId }), resolve),
  );
  // Reported only once the server listens, so a forward that opens at once finds it.
  service.control.store.change((model) => {
    const details = { internal: false, appProtocol: "http", pid: 1, processName: "node", processCmdline: null };
    model.machines.find((machine) => machine.instanceId === instanceId)!.ports = [{ port, ...details }];
  });
}

async function get(port: number): Promise<string> {
  return (await fetch(`http://localhost:${port}/`)).text();
}
