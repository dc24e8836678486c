import type { Server } from "node:http";

/** Frees the port at once by closing all connections: browsers open some in advance, which would keep it in use. */
export async function closeHttpServer(server: Server): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  // The callback is also called if the server was closed before.
  server.close(() => resolve());
  server.closeAllConnections();
  await promise;
}
