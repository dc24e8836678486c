import { once } from "node:events";
import { createServer } from "node:net";

/** The port, or 0 for any other when someone else has it. */
export async function findPort(wanted: number): Promise<number> {
  const server = createServer().listen(wanted, "127.0.0.1");
  try {
    await once(server, "listening");
    return wanted;
  } catch {
    return 0;
  } finally {
    server.close();
  }
}
