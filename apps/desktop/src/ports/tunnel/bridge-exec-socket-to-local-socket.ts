import type { Socket } from "node:net";
import { buildLoopbackHttpRejectionResponse } from "./build-loopback-http-rejection-response.ts";
import type { DirectDaemonProxyExecSocket } from "./direct-daemon-proxy-exec-socket.ts";
import {
  beginsLikeHttp,
  inspectLoopbackClientTraffic,
  LOOPBACK_HTTP_HEADER_TIMEOUT_MS,
  type LoopbackHttpRejectionReason,
} from "./inspect-loopback-client-traffic.ts";

/** What may wait for a slow reader, on either side, before the sender is held back. */
const MAX_WAITING_BYTES = 1024 * 1024;
/** A client that says one word and waits, as debuggers do, has no request to finish: those come in one piece. */
const LONE_WORD_PAUSE_MS = 500;
/** How long a client may keep a connection open that the machine has ended. */
const LINGER_MS = 30_000;

/** Closed without a word on what went wrong. */
const CLEAN_CLOSE_CODES = [1000, 1005];

export type BridgedExecSocket = Pick<
  DirectDaemonProxyExecSocket,
  "addEventListener" | "binaryType" | "close" | "pause" | "readyState" | "resume" | "send"
>;

/**
 * Joins a local client to a machine's port, once the client's first bytes show that no website is behind it. Whoever
 * reads slowly holds back who sends, and whoever ends first lets the other take what is on its way.
 */
export function bridgeExecSocketToLocalSocket({
  execSocket,
  localSocket,
  onConnected,
  onDisconnected,
  remotePort,
}: {
  execSocket: BridgedExecSocket;
  localSocket: Socket;
  remotePort: number;
  onConnected?: () => void;
  /** Called once. */
  onDisconnected?: () => void;
}): { close(): void } {
  let isOpen = false;
  let isAllowed = false;
  let hasClientLeft = false;
  let isOver = false;
  let waiting: Buffer[] = [];
  let unsentBytes = 0;
  let headerTimer: NodeJS.Timeout | undefined;
  let wordTimer: NodeJS.Timeout | undefined;

  execSocket.binaryType = "arraybuffer";
  execSocket.addEventListener("open", open);
  execSocket.addEventListener("message", ({ data }) => {
    if (isOver) return;
    localSocket.write(data);
    if (localSocket.writableLength > MAX_WAITING_BYTES) execSocket.pause();
  });
  execSocket.addEventListener("error", abort);
  execSocket.addEventListener("close", ({ code }) => {
    if (!isOpen || !CLEAN_CLOSE_CODES.includes(code)) abort();
    else if (disconnect()) endGently(localSocket);
  });
  localSocket.on("data", receive);
  localSocket.on("drain", () => execSocket.resume());
  localSocket.on("error", abort);
  localSocket.on("close", leave);

  if (execSocket.readyState === 1) open();
  else if (execSocket.readyState === 3 || localSocket.destroyed) abort();
  return {
    close() {
      abort();
      // It may still be taking the machine's last bytes.
      localSocket.destroy();
    },
  };

  function open(): void {
    if (isOpen || isOver) return;
    isOpen = true;
    execSocket.send(JSON.stringify({ host: "localhost", port: remotePort }));
    if (isAllowed) sendWaiting();
    onConnected?.();
    if (hasClientLeft) disconnect();
  }

  function receive(chunk: Buffer): void {
    if (isOver) return;
    unsentBytes += chunk.length;
    if (unsentBytes > MAX_WAITING_BYTES) localSocket.pause();
    waiting.push(chunk);
    if (!isAllowed) inspect();
    else if (isOpen) sendWaiting();
  }

  function inspect(): void {
    const verdict = inspectLoopbackClientTraffic({ bytes: Buffer.concat(waiting) });
    if (verdict.kind === "rejected_http") {
      reject(verdict.reason);
    } else if (verdict.kind === "incomplete") {
      headerTimer ??= setTimeout(() => reject("header_timeout"), LOOPBACK_HTTP_HEADER_TIMEOUT_MS).unref();
      wordTimer ??= setTimeout(allowLoneWord, LONE_WORD_PAUSE_MS).unref();
    } else {
      allow();
    }
  }

  function allowLoneWord(): void {
    if (!isOver && !isAllowed && !beginsLikeHttp(Buffer.concat(waiting))) allow();
  }

  function allow(): void {
    isAllowed = true;
    clearTimeout(headerTimer);
    clearTimeout(wordTimer);
    if (isOpen) sendWaiting();
  }

  function sendWaiting(): void {
    for (const chunk of waiting.splice(0)) {
      execSocket.send(chunk, () => {
        unsentBytes -= chunk.length;
        if (unsentBytes <= MAX_WAITING_BYTES) localSocket.resume();
      });
    }
  }

  function reject(reason: LoopbackHttpRejectionReason): void {
    if (disconnect()) endGently(localSocket, buildLoopbackHttpRejectionResponse(reason));
  }

  /** The machine gets what a client said before it hung up, also when the tunnel opens only now. */
  function leave(): void {
    hasClientLeft = true;
    allowLoneWord();
    if (isOpen || !isAllowed || waiting.length === 0) disconnect();
  }

  function abort(): void {
    if (disconnect()) reset(localSocket);
  }

  /** False when it was over before. */
  function disconnect(): boolean {
    if (isOver) return false;
    isOver = true;
    clearTimeout(headerTimer);
    clearTimeout(wordTimer);
    waiting = [];
    execSocket.close();
    onDisconnected?.();
    return true;
  }
}

/** Lets the client take all that was written to it. */
function endGently(socket: Socket, lastBytes: Uint8Array = Buffer.alloc(0)): void {
  // Bytes left unread would turn the end into a reset, which takes back what is on its way.
  socket.resume();
  socket.end(lastBytes, () => {
    const timer = setTimeout(() => socket.destroy(), LINGER_MS).unref();
    socket.once("close", () => clearTimeout(timer));
  });
}

/** An ordinary end would tell the client that a broken answer is whole. */
function reset(socket: Socket): void {
  // Only TCP can be reset; the rest, and what is closed already, has no address.
  if (socket.remoteAddress) socket.resetAndDestroy();
  else socket.destroy();
}
