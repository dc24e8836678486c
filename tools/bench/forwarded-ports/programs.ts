/** A machine's programs: one speaks first, one pours bytes, one swallows them and then answers. */
import { createTcpServers, pour } from "../../../apps/desktop/src/ports/tunnel/testing.ts";

export interface Programs {
  greeting: number;
  source: number;
  sink: number;
}

const { host, pouredBytes } = JSON.parse(process.argv[2]!) as { host: string; pouredBytes: number };
const servers = createTcpServers();
const programs: Programs = {
  greeting: await servers.listen((socket) => socket.write("ready"), host),
  source: await servers.listen((socket) => pour(socket, pouredBytes), host),
  sink: await servers.listen((socket) => {
    // Counted for each connection, so every upload starts from the full amount.
    let leftBytes = pouredBytes;
    socket.on("data", ({ length }) => {
      leftBytes -= length;
      // Only a count of exactly zero brings the answer, so a sender has to send `pouredBytes` and
      // no more.
      if (leftBytes === 0) socket.end("done");
    });
  }, host),
};
// Sent only when all three servers listen, so whoever gets the ports can connect at once.
process.send?.(programs);
process.once("disconnect", () => process.exit());
