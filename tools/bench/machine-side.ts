import { createTcpServers, pour } from "../../apps/desktop/src/main-runtime/ports/tunnel/testing.ts";
import { startService } from "../service/src/service.ts";
import { POURED_BYTES } from "./measure-forwarded-ports.ts";

/** What the process that plays the machine tells the measuring one. */
export interface MachineSide {
  addresses: Awaited<ReturnType<typeof startService>>["addresses"];
  environment: Record<string, string>;
  token: string;
  host: string;
  /** The ports of three servers: one speaks first, one pours bytes, one swallows them and then ends. */
  ports: { greeting: number; source: number; sink: number };
}

const service = await startService();
const { machines, sessions } = service.control;
const host = machines.addressOf({ instanceId: "inst-harbor-api" });
const servers = createTcpServers();
const ports = {
  greeting: await servers.listen((socket) => socket.write("ready"), host),
  source: await servers.listen((socket) => pour(socket, POURED_BYTES), host),
  sink: await servers.listen((socket) => {
    let leftBytes = POURED_BYTES;
    socket.on("data", ({ length }) => {
      leftBytes -= length;
      if (leftBytes === 0) socket.end("done");
    });
  }, host),
};
const { addresses, environment } = service;
const side: MachineSide = { addresses, environment, token: sessions.start("user_mira").token, host, ports };
process.send?.(side);
process.once("disconnect", () => void service.close().finally(() => process.exit()));
