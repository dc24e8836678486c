import { createServer, type IncomingMessage, request as startRequest } from "node:http";
import { type AddressInfo, connect } from "node:net";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { ASKING_FUNCTION } from "../bridge/bridge-scripts.ts";

interface DebuggingServerDeps {
  chromiumPort: Promise<number>;
  /** Called when a person's inspector connects to this page, or disconnects. */
  onWatch(targetId: string, watches: boolean): void;
}

const PAGE_PATH = "/devtools/page/";

/**
 * Chromium's debugging server as people and tests reach it. A synchronous request to the main process pauses a page for
 * a moment. An inspector would mistake that for a breakpoint, so these pauses are hidden from it.
 */
export function createDebuggingServer({ chromiumPort, onWatch }: DebuggingServerDeps) {
  const sockets = new WebSocketServer({ noServer: true });
  return { listen };

  /** Resolves to the port. The server doesn't keep the process alive. */
  async function listen(port: number): Promise<number> {
    const server = createServer(async ({ headers, method, url }, response) => {
      const forwarded = startRequest({ host: "127.0.0.1", port: await chromiumPort, path: url, method, headers });
      forwarded.on("error", () => response.destroy());
      forwarded.on("response", (answer) => {
        response.writeHead(answer.statusCode ?? 502, answer.headers);
        answer.pipe(response);
      });
      forwarded.end();
    });
    server.on("upgrade", (request, socket, head) => void upgrade(request, socket, head));
    await new Promise<void>((resolve, reject) => server.once("error", reject).listen(port, "127.0.0.1", resolve));
    server.unref();
    return (server.address() as AddressInfo).port;
  }

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const { host, origin } = request.headers;
    socket.on("error", () => socket.destroy());
    // A site in the same person's browser must not reach the client.
    if (origin && origin !== `http://${host}`) return void socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
    const port = await chromiumPort;
    if (!request.url?.startsWith(PAGE_PATH)) return passOn(request, socket, head, port);
    const targetId = request.url.slice(PAGE_PATH.length);
    sockets.handleUpgrade(request, socket, head, (inspector) => {
      const page = new WebSocket(`ws://127.0.0.1:${port}${request.url}`, { perMessageDeflate: false });
      const end = () => {
        inspector.close();
        page.close();
      };
      onWatch(targetId, true);
      inspector.on("close", () => onWatch(targetId, false));
      inspector.on("close", end).on("error", end);
      page.on("close", end).on("error", end);
      join(inspector, page);
    });
  }
}

function join(inspector: WebSocket, page: WebSocket): void {
  const early: string[] = [];
  let hidesStop = false;
  inspector.on("message", (data) => {
    if (page.readyState === WebSocket.OPEN) page.send(String(data));
    else early.push(String(data));
  });
  page.on("open", () => {
    for (const message of early.splice(0)) page.send(message);
  });
  page.on("message", (data) => {
    const message = String(data);
    if (isOwnStop(message)) hidesStop = true;
    else if (hidesStop && message.startsWith('{"method":"Debugger.resumed"')) hidesStop = false;
    else inspector.send(message);
  });
}

function isOwnStop(message: string): boolean {
  if (!message.startsWith('{"method":"Debugger.paused"')) return false;
  return JSON.parse(message).params.callFrames[0]?.functionName === ASKING_FUNCTION;
}

/** For clients such as Playwright: they don't stop at breakpoints by themselves, so no pauses have to be hidden. */
function passOn({ method, url, headers }: IncomingMessage, socket: Duplex, head: Buffer, port: number): void {
  const target = connect(port, "127.0.0.1");
  const lines = Object.entries(headers).flatMap(([name, value]) => (name === "origin" ? [] : [`${name}: ${value}`]));
  target.write([`${method} ${url} HTTP/1.1`, ...lines, "\r\n"].join("\r\n"));
  target.write(head);
  const end = () => {
    socket.destroy();
    target.destroy();
  };
  target.on("error", end).on("close", end).pipe(socket);
  socket.on("close", end).pipe(target);
}
