/** A port forward manager among fakes: a clock, a service that lists ports, and a localhost with every port free. */
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import net, { type AddressInfo, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { vi } from "vitest";
import { listenOnLoopbackPort } from "../../foundation/listen-on-loopback-port.ts";
import { acquirePortLease } from "../claims/acquire-port-lease.ts";
import { createPortLeaseRecord, type PortLeaseRecordInput } from "../claims/port-lease-record.ts";
import type { PortTimers } from "../claims/port-timers.ts";
import type { BridgedExecSocket } from "../tunnel/bridge-exec-socket-to-local-socket.ts";
import type { MachineTunnels } from "../tunnel/join-machine-port.ts";
import {
  createDesktopPortForwardManager,
  type DesktopPortForwardManagerOptions,
} from "./create-desktop-port-forward-manager.ts";
import type { PortDiscovery } from "./create-port-watch.ts";

type PortsRequest = Parameters<PortDiscovery["subscribeInstancePorts"]>[0];
type StateRequest = Parameters<PortDiscovery["subscribeToConnectionState"]>[0];

/**
 * The fakes share the maps below, and a test changes them while the manager runs. Options given
 * here replace the fakes, so a test that passes its own listener can't use connect or
 * listOpenPorts for it. Call end afterwards, or the queue, the sockets and the directory stay.
 */
export function startManager(options: Partial<DesktopPortForwardManagerOptions> = {}) {
  const clock = createTestClock();
  const runtimeDir = mkdtempSync(join(tmpdir(), "forwards-"));
  const service = createPortService();
  const listeners = new Map<number, Server>();
  const refusals = new Map<number, string>();
  const clients: Socket[] = [];
  const openProxySocket = vi.fn<MachineTunnels["openProxySocket"]>(async () => ({ ws: createSilentTunnel() }));

  const manager = createDesktopPortForwardManager({
    async checkLocalhostPort(port) {
      // Only EADDRINUSE fails this early check. Any other code in refusals passes here and is
      // thrown when the port is claimed.
      if (refusals.get(port) === "EADDRINUSE") throw new CodedError("refused", "EADDRINUSE");
    },
    async listenOnLocalhostPort({ port }) {
      // A refusal set by the test comes first. A server that was closed stays in the map but no
      // longer blocks its port, so the port can be claimed again.
      const code = refusals.get(port) ?? (listeners.get(port)?.listening ? "EADDRINUSE" : null);
      if (code) throw new CodedError("refused", code);
      // Listens on whatever port the system gives but reports the requested one, so tests can
      // claim port 80 without rights or clashes. The map leads from the requested port to the real
      // server.
      const { server } = await listenOnLoopbackPort({ port: 0 });
      listeners.set(port, server);
      return { localPort: port, server };
    },
    logger: { debug: vi.fn() },
    openProxySocket,
    portDiscovery: service.discovery,
    resolveRuntimeDir: () => runtimeDir,
    timers: clock,
    ...options,
  });

  return {
    clock,
    manager,
    openProxySocket,
    /** Local ports that can't be claimed, each with its error code. */
    refusals,
    service,
    async connect(localPort: number): Promise<Socket> {
      const { port } = listeners.get(localPort)!.address() as AddressInfo;
      const client = net.connect({ port, host: "127.0.0.1" }).on("error", () => {});
      clients.push(client);
      // Counted before connecting, so the wait below ends with a new tunnel request and not with
      // one of an earlier client. The local port must have been claimed, or the lookup above
      // throws.
      const calls = openProxySocket.mock.calls.length;
      await once(client, "connect");
      await vi.waitUntil(() => openProxySocket.mock.calls.length > calls);
      return client;
    },
    /** Leases a local port as another program does. */
    async lease(localPort: number, details: Partial<PortLeaseRecordInput>) {
      // The details come last in the record and so replace these defaults, which describe a holder
      // on another machine.
      const identity = { alias: "harbor", computeProvider: "e2b", holder: "fgbd", instanceId: "i-other" } as const;
      const record = createPortLeaseRecord({ ...identity, localPort, ownerKey: "auto", remotePort: 1, ...details });
      const result = await acquirePortLease({ localPort, record, runtimeDir, staleAfterMs: 10_000 });
      if (result.kind === "occupied") throw new Error(`localhost:${localPort} has a lease already.`);
      return result.handle;
    },
    listOpenPorts: () => [...listeners].filter(([, server]) => server.listening).map(([port]) => port),
    listLeases: () => readdirSync(join(runtimeDir, "port-leases")).filter((name) => name.endsWith(".lock")),
    /** Each port's status, with its local port and message if it has them. */
    show() {
      const rows = manager.getState().entries.map((row) => {
        // Leaves out missing parts: status "conflict" with the message "In use" and no local port
        // becomes "conflict In use".
        const details = [row.localPort, row.message].filter((detail) => detail !== undefined);
        return [row.remotePort, [row.status, ...details].join(" ")];
      });
      return Object.fromEntries(rows) as Record<number, string>;
    },
    async end() {
      // The order matters: the manager must finish its queued work before the directory with its
      // leases is removed.
      manager.prepareForQuit();
      // Resolves after everything that the manager has queued.
      await manager.setSuppressedRemotePorts([65_535]);
      for (const client of clients) client.destroy();
      rmSync(runtimeDir, { recursive: true, force: true });
    },
  };
}

/**
 * The default instance id has the same "i-" prefix that report uses, so report("harbor", 80)
 * reaches a context built for "harbor".
 */
export function buildContext(machine: string, portForwarding: object = {}, instanceId = `i-${machine}`) {
  return {
    primaryAlias: machine,
    primaryInstanceId: instanceId,
    executionInstanceId: instanceId,
    computeProvider: "e2b",
    portForwarding: {
      configurationRevision: 0,
      enabled: true,
      defaultAction: "forward",
      rules: [],
      ...portForwarding,
    },
  };
}

/**
 * Keeps the last list of each machine and the open requests. A new subscriber reads the list
 * through getCurrentValue, while existing ones get it through onUpdate.
 */
function createPortService() {
  const lists = new Map<string, unknown[]>();
  const ports = new Set<PortsRequest>();
  const states = new Set<StateRequest>();
  const subscribed: string[] = [];
  const discovery: PortDiscovery = {
    async subscribeInstancePorts(request) {
      ports.add(request);
      subscribed.push(request.instanceId);
      return { getCurrentValue: () => lists.get(request.instanceId), unsubscribe: () => ports.delete(request) };
    },
    async subscribeToConnectionState(request) {
      states.add(request);
      return { getCurrentValue: () => undefined, unsubscribe: () => states.delete(request) };
    },
  };
  return {
    discovery,
    /** The machines whose ports were subscribed to, in order. */
    subscribed,
    countSubscriptions: () => ports.size + states.size,
    report(machine: string, ...reported: (number | object)[]) {
      const list = reported.map((port) => (typeof port === "number" ? { port } : port));
      lists.set(`i-${machine}`, list);
      for (const request of ports) if (request.instanceId === `i-${machine}`) request.onUpdate(list);
    },
    fail(message: string) {
      // Forgetting the lists means that subscribing again finds no current value, so the failure
      // lasts until the next report.
      lists.clear();
      // Goes through a copy, because a callback may add or remove requests.
      for (const request of [...ports]) request.onError?.(new Error(message));
    },
    setConnected(isWebSocketConnected: boolean) {
      for (const request of [...states]) {
        request.onUpdate({ isWebSocketConnected } as Parameters<StateRequest["onUpdate"]>[0]);
      }
    },
  };
}

/**
 * Time stands still until advance is called, so a test decides exactly which timers run.
 */
function createTestClock(): PortTimers & { advance(ms: number): void } {
  const timers = new Set<{ at: number; run(): void }>();
  let now = 0;
  const add = (delayMs: number, run: () => void, intervalMs: number | null) => {
    const timer = {
      at: now + delayMs,
      run() {
        // Done before the callback runs: a single timer is already gone then, and a repeating one
        // already has its next time, so the callback can cancel it for good.
        if (intervalMs === null) timers.delete(timer);
        else timer.at += intervalMs;
        run();
      },
    };
    timers.add(timer);
    return { cancel: () => void timers.delete(timer) };
  };
  return {
    after: (delayMs, run) => add(delayMs, run, null),
    every: (intervalMs, run) => add(intervalMs, run, intervalMs),
    // Runs due timers in order of time, including those that callbacks add on the way. With
    // advance(2_500), an interval of 1,000 runs at 1,000 and 2,000, and the clock ends at 2,500.
    // Promises aren't awaited, so a timer that is set after an await counts from the end of the
    // advance.
    advance(ms) {
      const end = now + ms;
      for (;;) {
        const next = [...timers].sort((left, right) => left.at - right.at)[0];
        if (!next || next.at > end) break;
        now = next.at;
        next.run();
      }
      now = end;
    },
  };
}

/** A tunnel that never finishes connecting. */
function createSilentTunnel(): BridgedExecSocket {
  // Listeners are dropped and the ready state stays at 0, connecting, so no open, message or close
  // event ever reaches the bridge.
  const nothing = () => {};
  return {
    addEventListener: nothing,
    binaryType: "",
    close: nothing,
    on: nothing,
    pause: nothing,
    ping: nothing,
    readyState: 0,
    resume: nothing,
    send: nothing,
  };
}
