import { once } from "node:events";
import { holdTestPort } from "./hold-test-port.ts";

/** A port that is free on every address, for a server whose port must be free elsewhere too. */
export async function findTestPort(): Promise<number> {
  const { port, server } = await holdTestPort("127.0.0.1");
  server.close();
  await once(server, "close");
  return port;
}
