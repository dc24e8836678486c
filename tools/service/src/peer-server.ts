import http from "node:http";
import https from "node:https";
import type { AddressInfo, Socket } from "node:net";
import type { Duplex } from "node:stream";
import { shareLooks } from "@orvane/shell/is-own-connection";
import { findRefusal } from "./find-refusal.ts";

/** The ways in which a test can make a peer fail. */
export type PeerFault =
  /** Nothing listens on the port; `recover` brings the same port back. */
  | { kind: "refuse" }
  /** Takes the request and never answers. */
  | { kind: "hang" }
  /** Answers as usual, but only after a while. */
  | { kind: "late"; ms: number }
  /** Closes the connection without an answer. */
  | { kind: "drop" }
  /** Closes the connection in the middle of the answer, or stops sending there. */
  | { kind: "cut" | "stall" }
  | { kind: "redirect"; to: string }
  | { kind: "answer"; status: number; body?: unknown };

export interface PeerServer {
  readonly port: number;
  fail(fault: PeerFault): Promise<void>;
  recover(): Promise<void>;
  close(): Promise<void>;
}

export interface PeerServerOptions {
  /** The port to listen on. If it's taken or not given, any free one. */
  port?: number;
  tls?: { key: string; cert: string };
  /** Origin of the web application, if its pages may send requests to this peer. */
  webOrigin?(): string;
  answer(request: http.IncomingMessage, response: http.ServerResponse): void | Promise<void>;
  upgrade?(request: http.IncomingMessage, socket: Duplex, head: Buffer): void;
  /** Called for every permitted request, even if a fault answers it. */
  onRequest?(request: http.IncomingMessage): void;
  /** Whether faults apply to a request. "refuse" applies to all. */
  isFaulty?(request: http.IncomingMessage): boolean;
}

/** An HTTP or HTTPS server on loopback that fails on request and keeps its port while it is down. */
export async function createPeerServer(options: PeerServerOptions): Promise<PeerServer> {
  const { tls, answer, upgrade, onRequest, webOrigin, isFaulty = () => true } = options;
  let fault: PeerFault | null = null;
  /** All open connections, including idle ones and WebSockets. */
  const connections = new Set<Socket>();
  const server = tls ? https.createServer(tls) : http.createServer();
  shareLooks(server);
  server.on("connection", (connection: Socket) => {
    connections.add(connection);
    connection.once("close", () => connections.delete(connection));
  });
  server.on("request", (request, response) => {
    handle(request, response).catch((error: unknown) => {
      console.error("[service] request failed", request.method, request.url?.split("?")[0], error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
  server.on("upgrade", (request, socket, head) => {
    socket.on("error", () => socket.destroy());
    handleUpgrade(request, socket, head);
  });
  let port = options.port ?? 0;
  port = await listen().catch(() => {
    port = 0;
    return listen();
  });

  return {
    port,
    async fail(next) {
      fault = next;
      if (next.kind === "refuse") await stop();
    },
    async recover() {
      fault = null;
      if (!server.listening) await listen();
    },
    close: stop,
  };

  async function handle(request: http.IncomingMessage, response: http.ServerResponse): Promise<void> {
    const refusal = findRefusal(request, webOrigin?.());
    if (refusal) return void response.writeHead(403, { "content-type": "text/plain" }).end(refusal);
    onRequest?.(request);
    const active = isFaulty(request) ? fault : null;
    switch (active?.kind) {
      case "hang":
        return;
      case "drop":
        request.socket.destroy();
        return;
      case "redirect":
        response.writeHead(302, { location: active.to }).end();
        return;
      case "answer":
        response.writeHead(active.status, { "content-type": "application/json" });
        response.end(active.body === undefined ? "" : JSON.stringify(active.body));
        return;
      case "cut":
      case "stall":
        breakOff(response, active.kind);
        break;
      case "late":
        await delay(active.ms, request.socket);
    }
    await answer(request, response);
  }

  function handleUpgrade(request: http.IncomingMessage, socket: Duplex, head: Buffer): void {
    const active = isFaulty(request) ? fault : null;
    if (findRefusal(request, webOrigin?.())) refuseUpgrade(socket, 403);
    else if (active?.kind === "hang") return;
    else if (!upgrade || active?.kind === "drop") {
      socket.destroy();
    } else if (active?.kind === "answer" || active?.kind === "redirect") {
      const status = active.kind === "answer" ? active.status : 302;
      refuseUpgrade(socket, status, active.kind === "answer" ? active.body : undefined);
    } else {
      void delay(active?.kind === "late" ? active.ms : 0, socket).then(() => upgrade(request, socket, head));
    }
  }

  function listen(): Promise<number> {
    return new Promise((resolve, reject) => {
      server.once("error", reject);
      server.listen(port, "127.0.0.1", () => {
        server.off("error", reject);
        resolve((server.address() as AddressInfo).port);
      });
    });
  }

  function stop(): Promise<void> {
    if (!server.listening) return Promise.resolve();
    return new Promise((resolve) => {
      server.close(() => resolve());
      for (const connection of connections) connection.destroy();
    });
  }
}

/** Refuses a request for a WebSocket with a plain HTTP response. */
export function refuseUpgrade(socket: Duplex, status: number, answer?: unknown): void {
  const body = answer === undefined ? "" : JSON.stringify(answer);
  socket.end(
    `HTTP/1.1 ${status} ${http.STATUS_CODES[status] ?? ""}\r\ncontent-length: ${Buffer.byteLength(body)}\r\nconnection: close\r\n\r\n${body}`,
  );
}

function breakOff(response: http.ServerResponse, kind: "cut" | "stall"): void {
  response.end = ((body: Buffer | string = "") => {
    response.write(body.slice(0, body.length / 2 + 1), () => kind === "cut" && response.destroy());
    return response;
  }) as typeof response.end;
}

/** Waits, or never resolves when the connection ends first. */
function delay(ms: number, connection: Duplex): Promise<void> {
  if (ms === 0) return Promise.resolve();
  return new Promise((resolve) => {
    const giveUp = () => clearTimeout(timer);
    const timer = setTimeout(() => {
      connection.off("close", giveUp);
      resolve();
    }, ms);
    connection.once("close", giveUp);
  });
}
