/*
 * Checks that two machines serving the same port number can be reached through one local port,
 * told apart by the Host header alone. The test starts a web server per machine, gives the manager
 * a pin for each, and sends raw requests through `ports.visit`; the manager then picks the machine
 * and opens a tunnel from `forwards`. `service`, `forwards` and `manager` are shared with the
 * hooks, which build the first two in that order and take everything down in reverse.
 */
import { once } from "node:events";
import http from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { type Service, startService } from "../../../../../tools/service/src/service.ts";
import { createTestPorts } from "../testing.ts";
import { createForwards } from "../tunnel/testing.ts";
import { createDesktopLocalPreviewManager } from "./create-desktop-local-preview-manager.ts";
import { buildLocalPreviewUrl } from "./derive-local-preview-hostname-label.ts";

const ports = createTestPorts();
const servers: http.Server[] = [];
let service: Service;
let forwards: Awaited<ReturnType<typeof createForwards>>;
let manager: ReturnType<typeof createDesktopLocalPreviewManager>;
beforeAll(async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startService();
  forwards = await createForwards(service, service.control.sessions.start("user_mira").token);
});
afterAll(async () => {
  // The optional calls let the cleanup run even if the setup or the test failed before these were
  // assigned.
  await manager?.prepareForQuit();
  for (const server of servers) server.close();
  ports.close();
  await forwards?.close();
  await service?.close();
});

test("two machines are open side by side on one port, and a request wakes the one that may be woken", async () => {
  // Port 0 lets the system choose a free port, and the second server then takes that same number
  // at its own machine's address.
  const port = await serve("harbor-api", 0);
  await serve("ledger-docs", port);
  const pin = (alias: string) => ({
    alias,
    computeProvider: "e2b" as const,
    executionInstanceId: `inst-${alias}`,
    projectFingerprint: "project",
    wakeOnRequest: false,
    ports: [port],
  });
  // `openProxySocket` must follow the spread, or the fake tunnel from `ports` would replace the
  // one that reaches the service.
  manager = createDesktopLocalPreviewManager({
    ...ports,
    openProxySocket: forwards.openProxySocket,
    getPersistedPins: () => [pin("harbor-api"), pin("ledger-docs")],
    savePersistedPins: async () => {},
    setSuppressedRemotePorts: async () => {},
    handOverOrdinaryPort: async () => false,
    readViewerUserId: async () => "user_mira",
  });
  await manager.start();
  const ask = async (alias: string) => {
    const { host } = new URL(buildLocalPreviewUrl({ executionInstanceId: `inst-${alias}`, remotePort: port }));
    // `Connection: close` is needed because `readToEnd` waits for the connection to close. The
    // last piece after a line break is the body.
    const browser = await ports.visit(port, `GET / HTTP/1.1\r\nHost: ${host}\r\nConnection: close\r\n\r\n`);
    return (await browser.readToEnd()).split("\r\n").at(-1);
  };

  expect(await ask("harbor-api")).toBe("harbor-api");
  expect(await ask("ledger-docs")).toBe("Local preview unavailable.\n");
  const { alias: primaryAlias, ...machine } = pin("ledger-docs");
  await manager.setSelectedRuntimeContext({ ...machine, primaryAlias, powerState: "sleeping" });
  // This call names no machine, so the selection above has to come first.
  await manager.setSelectedWakeOnRequest(true);
  expect(await Promise.all(["ledger-docs", "harbor-api"].map(ask))).toEqual(["ledger-docs", "harbor-api"]);
});

/** Runs a web server on a machine, which answers with the machine's name. */
async function serve(alias: string, port: number): Promise<number> {
  const server = http.createServer((_request, response) =>
    response.setHeader("Content-Length", alias.length).end(alias),
  );
  servers.push(server);
  server.listen(port, service.control.machines.addressOf({ instanceId: `inst-${alias}` }));
  await once(server, "listening");
  return (server.address() as AddressInfo).port;
}
