import type { Server } from "node:http";

/** Frees the port at once: browsers open connections in advance and would keep it taken with them. */
export async function closeHttpServer(server: Server): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>();
  // Also called when it was closed before.
  server.close(() => resolve());
  server.closeAllConnections();
  await promise;
}
