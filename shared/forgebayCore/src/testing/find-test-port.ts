import { once } from "node:events";
import { holdTestPort } from "./hold-test-port.ts";

/** Finds a port that is free on every address, for tests that use it on more than one. */
export async function findTestPort(): Promise<number> {
  const { port, server } = await holdTestPort("127.0.0.1");
  server.close();
  await once(server, "close");
  return port;
}
