import { once } from "node:events";
import { createServer, type Server } from "node:net";

/** Below the ports that the system assigns itself, so that no other test's connection takes one meanwhile. */
const [FIRST_PORT, PORT_COUNT] = [20_000, 12_000];

/** Listens as another program would, on a port that is free on every address. */
export async function holdTestPort(host: string): Promise<{ port: number; server: Server }> {
  for (;;) {
    const port = FIRST_PORT + Math.floor(Math.random() * PORT_COUNT);
    const everywhere = await listenUnlessTaken(port, "::");
    if (!everywhere) continue;
    everywhere.close();
    await once(everywhere, "close");
    const server = await listenUnlessTaken(port, host);
    if (server) return { port, server };
  }
}

async function listenUnlessTaken(port: number, host: string): Promise<Server | null> {
  const server = createServer().listen(port, host);
  try {
    await once(server, "listening");
    return server;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") return null;
    throw error;
  }
}
