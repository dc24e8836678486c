/** Fake local ports and machines for tests, without real tunnels or fixed port numbers that could be taken. */
import { EventEmitter, once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { type AddressInfo, connect, type Server, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { listenOnLoopbackPort } from "../foundation/listen-on-loopback-port.ts";
import { acquirePortLease } from "./claims/acquire-port-lease.ts";
import { createPortLeaseRecord, type PortLeaseRecordInput } from "./claims/port-lease-record.ts";
import type { BridgedExecSocket } from "./tunnel/bridge-exec-socket-to-local-socket.ts";
import type { DesktopProxySocketTarget } from "./tunnel/create-desktop-port-forward-runtime-adapter.ts";

/**
 * Each call has its own temporary directory, servers and tunnel records, so tests that call it
 * separately don't affect each other. The returned `opened`, `unreachable` and `refusals` are the
 * live collections: a test changes the latter two to steer later calls. `close` must be called at
 * the end to free the sockets and the directory.
 */
export function createTestPorts() {
  const runtimeDir = mkdtempSync(join(tmpdir(), "ports-"));
  const servers = new Map<number, Server>();
  const sockets = new Set<Socket>();
  const refusals = new Map<number, string>();
  const opened: DesktopProxySocketTarget[] = [];
  const unreachable = new Set<string>();

  return {
    /** Each machine sends its name and the port, then echoes what it receives. */
    async openProxySocket(target: DesktopProxySocketTarget) {
      opened.push(target);
      const tunnel = new FakeTunnel(target.executionInstanceId);
      // The delay gives the caller time to attach its listeners, which would otherwise miss the
      // event. `unreachable` is read only at this moment, so a machine added right after the call
      // still counts.
      setImmediate(() => tunnel.settle(unreachable.has(target.executionInstanceId) ? "close" : "open"));
      return { ws: tunnel as unknown as BridgedExecSocket };
    },
    /** The targets of all tunnels so far. */
    opened,
    /** Machines that no tunnel reaches. */
    unreachable,
    /** Ports that can't be claimed, each with its error code. */
    refusals,
    resolveRuntimeDir: () => runtimeDir,
    checkLocalhostPort: async () => {},
    reservedPorts: [4999],
    /** Listens on a free port instead of the claimed one. */
    async listenOnLocalhostPort({ port }: { port: number }) {
      // A planned refusal wins over the real state. Otherwise a port is taken only while its
      // server listens, so it can be claimed again after that server has closed.
      const code = refusals.get(port) ?? (servers.get(port)?.listening ? "EADDRINUSE" : null);
      if (code) throw new CodedError(`localhost:${port} is unavailable.`, code);
      const claim = await listenOnLoopbackPort({ port: 0 });
      // The key is the port that was asked for, not the one in use: a claim of 3000 may listen on
      // 51234, and `visit(3000)` finds it here.
      servers.set(port, claim.server);
      return claim;
    },
    isListening: (port: number) => servers.get(port)?.listening === true,
    /** Connects to a claimed port as a browser does. */
    async visit(port: number, text = "") {
      const socket = connect((servers.get(port)!.address() as AddressInfo).port, "127.0.0.1");
      sockets.add(socket);
      // The empty error listener keeps a reset from crashing the test. `closed` resolves after a
      // reset too, so `readToEnd` then returns what had arrived.
      const closed = new Promise((resolve) => socket.on("error", () => {}).on("close", resolve));
      let heard = "";
      socket.on("data", (chunk) => {
        heard += chunk;
      });
      await once(socket, "connect");
      socket.write(text);
      return {
        socket,
        /** Resolves to everything received so far, once that contains `expected`. */
        async hear(expected: string): Promise<string> {
          // The text is checked before each wait because it may have arrived already. The listener
          // above was added first, so `heard` includes a chunk by the time this wait ends.
          while (!heard.includes(expected)) await once(socket, "data");
          return heard;
        },
        async readToEnd(): Promise<string> {
          await closed;
          return heard;
        },
      };
    },
    /** Takes a lease as another program or another part of this one does. */
    async lease(fields: Pick<PortLeaseRecordInput, "localPort"> & Partial<PortLeaseRecordInput>) {
      // `fields` comes last and so overrides any default. The remote port equals the local one
      // unless given.
      const record = createPortLeaseRecord({
        alias: "harbor",
        computeProvider: "e2b",
        holder: "desktop",
        instanceId: "inst-harbor",
        ownerKey: "desktop:selected",
        remotePort: fields.localPort,
        ...fields,
      });
      const result = await acquirePortLease({ localPort: fields.localPort, record, runtimeDir, staleAfterMs: 10_000 });
      if (result.kind === "occupied") throw new Error("The lease is occupied.");
      return result.handle;
    },
    readLeaseOwners(): Record<string, string> {
      const dir = join(runtimeDir, "port-leases");
      const names = readdirSync(dir).filter((name) => name.endsWith(".json"));
      // Maps each lease file's name, without the five characters of `.json`, to the owner key
      // stored in it.
      return Object.fromEntries(
        names.map((name) => [name.slice(0, -5), JSON.parse(readFileSync(join(dir, name), "utf8")).ownerKey]),
      );
    },
    close() {
      // Closing a server only stops new connections, so the visitors' sockets are destroyed
      // separately.
      for (const server of servers.values()) server.close();
      for (const socket of sockets) socket.destroy();
      rmSync(runtimeDir, { recursive: true, force: true });
    },
  };
}

class FakeTunnel extends EventEmitter {
  readyState = 0;
  /**
   * The bridge subscribes through both names, and one emitter serves both. The emitted objects
   * therefore carry `data` and `code` as its listeners expect.
   */
  addEventListener = this.on;
  readonly #machine: string;

  constructor(machine: string) {
    super();
    this.#machine = machine;
  }

  send(data: string | Uint8Array, callback?: () => void): void {
    // A string is the opening message: `{"host":"localhost","port":3000}` sent to `inst-harbor` is
    // answered with `inst-harbor:3000 `. Bytes are echoed unchanged.
    const answer = typeof data === "string" ? `${this.#machine}:${JSON.parse(data).port} ` : data;
    // The answer arrives while `send` is still running, before the callback reports the bytes as
    // sent.
    this.emit("message", { data: Buffer.from(answer) });
    callback?.();
  }

  close(): void {
    this.settle("close");
  }

  ping(): void {
    this.emit("pong");
  }

  pause(): void {}
  resume(): void {}

  settle(event: "close" | "open"): void {
    // Closed is final: an `open` still scheduled after `close` does nothing. The state changes
    // before the event goes out, so a listener that calls `close` again causes no second event.
    if (this.readyState === 3) return;
    this.readyState = event === "open" ? 1 : 3;
    this.emit(event, { code: 1000 });
  }
}
