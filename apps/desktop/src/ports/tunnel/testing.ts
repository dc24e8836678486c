/** Forwarded ports of a real service's machines, for tests and measurements. */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import net, { type AddressInfo } from "node:net";
import { setDefaultCACertificates } from "node:tls";
import type { Service } from "../../../../../tools/service/src/service.ts";
import { buildConvexAuthStorageKey, CONVEX_AUTH_JWT_STORAGE_KEY } from "../../service-client/account-namespace.ts";
import { createDesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { fakeAuthStorage } from "../../service-client/testing.ts";
import { bridgeExecSocketToLocalSocket } from "./bridge-exec-socket-to-local-socket.ts";
import {
  createDesktopPortForwardRuntimeAdapter,
  type DesktopProxySocketTarget,
} from "./create-desktop-port-forward-runtime-adapter.ts";

/** Connects to a service, which may run in another process, as the account that the token belongs to. */
export async function createServiceClient(
  { addresses, environment }: Pick<Service, "addresses" | "environment">,
  token: string,
) {
  await findMachines(environment);
  const tokenKey = buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, addresses.backend);
  return createDesktopControlPlaneClient({
    desktopAuthStorage: fakeAuthStorage({ [tokenKey]: token }).storage,
    env: environment,
  });
}

export async function createForwards(service: Pick<Service, "addresses" | "environment">, token: string) {
  const controlPlaneClient = await createServiceClient(service, token);
  const adapter = createDesktopPortForwardRuntimeAdapter({ controlPlaneClient });
  const servers = createTcpServers();
  const failures: string[] = [];

  return {
    adapter,
    /** The tunnels' error messages. */
    failures,
    openProxySocket: adapter.openProxySocket,
    /** Forwards a machine's port, and resolves to the local port. */
    forward(remotePort: number, { alias = "harbor-api", ...target }: Partial<DesktopProxySocketTarget> = {}) {
      return servers.listen(async (localSocket) => {
        const executionInstanceId = `inst-${alias}`;
        const { ws } = await adapter.openProxySocket({ alias, computeProvider: "e2b", executionInstanceId, ...target });
        ws.addEventListener("error", ({ data }) => failures.push(data.message));
        bridgeExecSocketToLocalSocket({ execSocket: ws, localSocket, remotePort });
      });
    },
    async close() {
      servers.close();
      await controlPlaneClient.close();
    },
  };
}

/** Lets this process reach a service's machines under their names, and trust them. */
export async function findMachines(environment: Service["environment"]): Promise<void> {
  Object.assign(process.env, { ORVANE_HOST_ROUTES: environment.ORVANE_HOST_ROUTES });
  await import("../../../../../tools/service/src/route-hosts.ts");
  // Node.js reads the system's certificates once in a process, and a service in this process may have triggered that
  // before its own certificate authority was installed.
  const store = readFileSync(environment.SSL_CERT_FILE!, "utf8");
  setDefaultCACertificates(store.split(/(?<=-----END CERTIFICATE-----)\s+/).filter(Boolean));
}

export function createTcpServers() {
  const servers: net.Server[] = [];
  const sockets = new Set<net.Socket>();
  return {
    async listen(serve: (socket: net.Socket) => void, host = "127.0.0.1"): Promise<number> {
      const server = net.createServer({ noDelay: true }, (socket) => {
        sockets.add(socket);
        socket.on("error", () => {}).on("close", () => sockets.delete(socket));
        serve(socket);
      });
      servers.push(server);
      server.listen(0, host);
      await once(server, "listening");
      return (server.address() as AddressInfo).port;
    },
    close() {
      for (const server of servers) server.close();
      for (const socket of sockets) socket.destroy();
    },
  };
}

/** Writes zeros as fast as the other side takes them, then ends. */
export function pour(socket: net.Socket, bytes: number): { sentBytes: number } {
  const progress = { sentBytes: 0 };
  const chunk = Buffer.alloc(64 * 1024);
  const write = () => {
    while (progress.sentBytes < bytes) {
      progress.sentBytes += chunk.length;
      if (!socket.write(chunk)) return;
    }
    socket.off("drain", write);
    socket.end();
  };
  socket.on("drain", write);
  write();
  return progress;
}
