import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { WebSocketServer } from "ws";
import type { Controls } from "../control/create-controls.ts";
import type { Outside } from "../electron.ts";
import { createAdmission } from "./admission.ts";
import { createStage } from "./create-stage.ts";
import { createGivenFiles } from "./given-files.ts";
import { readPageFile } from "./page-files.ts";

/** Usually the same, for people who forward it over ssh. */
export const USUAL_PORT = "4700";
/** Hands port and secret on to a client that restarts itself. */
const SUCCESSION = "ORVANE_LIVE_VIEW";

const HEADERS = {
  "cache-control": "no-store",
  "content-security-policy": "default-src 'self'; img-src 'self' data:; style-src 'self'; frame-ancestors 'none'",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};

/**
 * Shows the client on one page, in any browser. Resolves to its address: whoever has it can do all that the person at
 * the computer can.
 */
export async function serveLiveView(outside: Outside, controls: Controls): Promise<string> {
  const [wantedPort = USUAL_PORT, inherited] = process.env[SUCCESSION]?.split(" ") ?? [];
  delete process.env[SUCCESSION];
  const { secret, fileOf, mayConnect } = createAdmission(inherited);
  const stage = createStage(outside, controls);
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 64 * 1024 * 1024 });

  const givenFiles = createGivenFiles();
  const server = createServer(async (request, response) => {
    const file = fileOf(request);
    const given = request.method === "POST" && /^given\/(.+)$/.exec(file ?? "")?.[1];
    if (given) {
      const path = await givenFiles.keep(given, request).catch(() => null);
      response.writeHead(path ? 200 : 500).end(path);
      return;
    }
    const found = file === null ? null : await readPageFile(file);
    if (found) response.writeHead(200, { ...HEADERS, "content-type": found.type }).end(found.body);
    else response.writeHead(404).end();
  });
  server.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    if (mayConnect(request)) sockets.handleUpgrade(request, socket, head, stage.enter);
    else socket.end("HTTP/1.1 404 Not Found\r\n\r\n");
  });
  const port = await listen(server, Number(wantedPort)).catch(() => listen(server, 0));
  server.unref();
  outside.app.api.on("quit", () => {
    stage.close();
    server.close();
    givenFiles.remove();
    process.env[SUCCESSION] = `${port} ${secret}`;
  });
  // "localhost" could lead to another user of this computer, who listens at its IPv6 address.
  return `http://127.0.0.1:${port}/${secret}/`;
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => resolve((server.address() as AddressInfo).port));
  });
}
