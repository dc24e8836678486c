/** Forwarded ports of a real service's machines, for tests and measurements. */
import { once } from "node:events";
import { readFileSync } from "node:fs";
import net, { type AddressInfo } from "node:net";
import { setDefaultCACertificates } from "node:tls";
import type { Service } from "../../../../../../tools/service/src/service.ts";
import { buildConvexAuthStorageKey, CONVEX_AUTH_JWT_STORAGE_KEY } from "../../service-client/account-namespace.ts";
import { createDesktopControlPlaneClient } from "../../service-client/control-plane-client.ts";
import { fakeAuthStorage } from "../../service-client/testing.ts";
import { bridgeExecSocketToLocalSocket } from "./bridge-exec-socket-to-local-socket.ts";
import {
  createDesktopPortForwardRuntimeAdapter,
  type DesktopProxySocketTarget,
} from "./create-desktop-port-forward-runtime-adapter.ts";

/**
 * The route variable, the certificate authorities and the session token are in place before the
 * client is built. A connection then goes from a loopback server over an exec socket to a port on
 * the machine's address.
 */
export async function createForwards(service: Service) {
  // Set before the import, so that the module finds the variable even while it loads. A static
  // import would be evaluated before this function runs.
  Object.assign(process.env, { ORVANE_HOST_ROUTES: service.environment.ORVANE_HOST_ROUTES });
  await import("../../../../../../tools/service/src/route-hosts.ts");
  // Node reads the computer's store once in a process, and the service has done so before its authority was there.
  const store = readFileSync(service.environment.SSL_CERT_FILE!, "utf8");
  // The lookbehind keeps each END line with its certificate. Two certificates and a final newline
  // split into three pieces, and the filter drops the empty last one.
  setDefaultCACertificates(store.split(/(?<=-----END CERTIFICATE-----)\s+/).filter(Boolean));
  const { token } = service.control.sessions.start("user_mira");
  const tokenKey = buildConvexAuthStorageKey(CONVEX_AUTH_JWT_STORAGE_KEY, service.addresses.backend);
  const controlPlaneClient = createDesktopControlPlaneClient({
    desktopAuthStorage: fakeAuthStorage({ [tokenKey]: token }).storage,
    env: service.environment,
  });
  const adapter = createDesktopPortForwardRuntimeAdapter({ controlPlaneClient });
  const servers: net.Server[] = [];
  // Closing a server leaves its open connections alone, so they are kept here for close() to
  // destroy.
  const sockets = new Set<net.Socket>();
  const failures: string[] = [];

  return {
    adapter,
    /** What the tunnels have reported. */
    failures,
    /** Starts a server on a machine and gives the local port that leads to it. */
    async forward(serve: (socket: net.Socket) => void, target: Partial<DesktopProxySocketTarget> = {}) {
      const { alias = "harbor-api" } = target;
      const host = service.control.machines.addressOf({ instanceId: `inst-${alias}` });
      // The target goes on whole, because forwardPort applies the same default alias itself.
      return forwardPort(await listen(serve, host), target);
    },
    forwardPort,
    listen,
    async close() {
      for (const server of servers) server.close();
      for (const socket of sockets) socket.destroy();
      await controlPlaneClient.close();
    },
  };

  function forwardPort(
    remotePort: number,
    { alias = "harbor-api", ...target }: Partial<DesktopProxySocketTarget> = {},
  ) {
    // Every local connection opens a proxy socket of its own. The spread comes last, so a target
    // can replace the provider and the instance id.
    return listen(async (localSocket) => {
      const executionInstanceId = `inst-${alias}`;
      const { ws } = await adapter.openProxySocket({ alias, computeProvider: "e2b", executionInstanceId, ...target });
      ws.addEventListener("error", ({ data }) => failures.push(data.message));
      bridgeExecSocketToLocalSocket({ execSocket: ws, localSocket, remotePort });
    }, "127.0.0.1");
  }

  async function listen(serve: (socket: net.Socket) => void, host: string): Promise<number> {
    // Without noDelay, small writes could be held back, which would distort measured times.
    const server = net.createServer({ noDelay: true }, (socket) => {
      sockets.add(socket);
      // An error event without a listener would be thrown. The close event follows it and takes
      // the socket out of the set.
      socket.on("error", () => {}).on("close", () => sockets.delete(socket));
      serve(socket);
    });
    servers.push(server);
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    server.listen(0, host);
    await once(server, "listening");
    return (server.address() as AddressInfo).port;
  }
}
