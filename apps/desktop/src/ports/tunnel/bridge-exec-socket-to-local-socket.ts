import type { Socket } from "node:net";
import { breakOff } from "../break-off.ts";
import { buildLoopbackHttpRejectionResponse } from "./build-loopback-http-rejection-response.ts";
import { createClientAnswer } from "./create-client-answer.ts";
import type { DirectDaemonProxyExecSocket } from "./direct-daemon-proxy-exec-socket.ts";
import {
  beginsLikeHttp,
  inspectLoopbackClientTraffic,
  LOOPBACK_HTTP_HEADER_TIMEOUT_MS,
  type LoopbackHttpRejectionReason,
} from "./inspect-loopback-client-traffic.ts";
import { giveBack } from "./lent-bytes.ts";

/** How many bytes may wait for a slow reader, on either side, before the sender is paused. */
const MAX_WAITING_BYTES = 1024 * 1024;
/**
 * A program that sends one word and then waits this long, as debuggers do, isn't sending HTTP: requests come in one
 * piece.
 */
const LONE_WORD_PAUSE_MS = 500;
/**
 * After the local program has ended its sending half, the connection closes when the machine is silent for this long.
 * The tunnel can't tell the machine about the half-close.
 */
const SILENCE_MS = 1_000;
/** How long the local program may keep a connection open that the machine has ended. */
const LINGER_MS = 30_000;

/** Close codes that report no error. */
const CLEAN_CLOSE_CODES = [1000, 1005];

export type BridgedExecSocket = Pick<
  DirectDaemonProxyExecSocket,
  "addEventListener" | "binaryType" | "close" | "on" | "pause" | "ping" | "readyState" | "resume" | "send"
>;

export interface BridgedConnection {
  localSocket: Socket;
  remotePort: number;
  /** Sent to an HTTP client when the machine can't answer. Without it, the connection is reset. */
  unreachableAnswer?: Buffer;
  onConnected?: () => void;
  /** Called once. */
  onDisconnected?: () => void;
}

/**
 * Joins a local program's connection to a machine's port, once the first bytes show that the program isn't a browser
 * sent there by a website. A slow reader pauses the sender, and when one side ends, the other still gets everything
 * that is under way. The exception is an HTTP request whose connection closes before the machine's port is open: it is
 * never sent.
 */
export function bridgeExecSocketToLocalSocket({
  execSocket,
  localSocket,
  onConnected,
  onDisconnected,
  remotePort,
  unreachableAnswer,
}: BridgedConnection & { execSocket: BridgedExecSocket }): { close(): void } {
  const answer = createClientAnswer(localSocket);
  let isOpen = false;
  /** Null until the local program's first bytes are judged. */
  let traffic: "http" | "raw" | null = null;
  let isOver = false;
  let waiting: Buffer[] = [];
  let unsentBytes = 0;
  let headerTimer: NodeJS.Timeout | undefined;
  let wordTimer: NodeJS.Timeout | undefined;
  let silenceTimer: NodeJS.Timeout | undefined;

  execSocket.binaryType = "arraybuffer";
  execSocket.addEventListener("open", open);
  execSocket.addEventListener("message", ({ data }) => {
    if (isOver) return;
    answer.write(data);
    if (localSocket.writableLength === 0) giveBack(data);
    if (localSocket.writableLength > MAX_WAITING_BYTES) execSocket.pause();
    awaitSilence();
  });
  execSocket.addEventListener("error", lose);
  execSocket.addEventListener("close", ({ code }) => {
    if (!isOpen || !CLEAN_CLOSE_CODES.includes(code)) lose();
    else finish();
  });
  execSocket.on("pong", awaitSilence);
  localSocket.allowHalfOpen = true;
  localSocket.on("data", receive);
  localSocket.on("end", hearOut);
  localSocket.on("drain", () => {
    execSocket.resume();
    awaitSilence();
  });
  localSocket.on("error", abort);
  localSocket.on("close", disconnect);

  if (execSocket.readyState === 1) open();
  else if (execSocket.readyState === 3) lose();
  else if (localSocket.destroyed) disconnect();
  return {
    close() {
      abort();
      // Also closes the connection if the local program is still reading the machine's last bytes.
      localSocket.destroy();
    },
  };

  function open(): void {
    if (isOpen || isOver) return;
    isOpen = true;
    execSocket.send(JSON.stringify({ host: "localhost", port: remotePort }));
    // The connection may have closed unnoticed if the local program had ended its sending half, or the socket was
    // paused.
    if (traffic === "http" && (localSocket.readableEnded || localSocket.isPaused())) answer.findClient();
    if (traffic) sendWaiting();
    onConnected?.();
  }

  function receive(chunk: Buffer): void {
    if (isOver) return;
    unsentBytes += chunk.length;
    if (unsentBytes > MAX_WAITING_BYTES) localSocket.pause();
    waiting.push(chunk);
    if (!traffic) inspect();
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
      allow(verdict.kind === "raw" ? "raw" : "http");
    }
  }

  function allowLoneWord(): void {
    if (!isOver && !traffic && !beginsLikeHttp(Buffer.concat(waiting))) allow("raw");
  }

  function allow(verdict: "http" | "raw"): void {
    traffic = verdict;
    clearTimeout(headerTimer);
    clearTimeout(wordTimer);
    if (isOpen) sendWaiting();
  }

  function sendWaiting(): void {
    for (const chunk of waiting.splice(0)) {
      execSocket.send(chunk, () => {
        unsentBytes -= chunk.length;
        if (unsentBytes <= MAX_WAITING_BYTES) localSocket.resume();
        if (unsentBytes === 0 && localSocket.readableEnded) execSocket.ping();
      });
    }
  }

  function reject(reason: LoopbackHttpRejectionReason): void {
    if (disconnect()) endGently(localSocket, buildLoopbackHttpRejectionResponse(reason));
  }

  /** The local program has ended its sending half. It may have closed the connection altogether. */
  function hearOut(): void {
    allowLoneWord();
    if (traffic === "http") answer.findClient();
    if (unsentBytes === 0) execSocket.ping();
  }

  /** Ends the connection once the machine stays silent after the local program has ended its sending half. */
  function awaitSilence(): void {
    clearTimeout(silenceTimer);
    if (isOver || unsentBytes > 0 || !localSocket.readableEnded) return;
    // A web server may take long to answer, and `findClient` has made sure that the local program still waits.
    if (traffic === "http" && !answer.hasBegun()) return;
    // The machine is paused for a slow reader, so its silence means nothing.
    if (localSocket.writableNeedDrain) return;
    silenceTimer = setTimeout(finish, SILENCE_MS).unref();
  }

  function finish(): void {
    if (disconnect()) endGently(localSocket);
  }

  function lose(): void {
    if (unreachableAnswer && !isOver && !answer.hasBegun()) {
      answer.write(unreachableAnswer);
      finish();
    } else {
      abort();
    }
  }

  function abort(): void {
    if (disconnect()) breakOff(localSocket);
  }

  /** Returns false if the connection was over already. */
  function disconnect(): boolean {
    if (isOver) return false;
    isOver = true;
    clearTimeout(headerTimer);
    clearTimeout(wordTimer);
    clearTimeout(silenceTimer);
    waiting = [];
    execSocket.close();
    onDisconnected?.();
    return true;
  }
}

/** Ends the connection after everything that was written to it has been received. */
function endGently(socket: Socket, lastBytes: Uint8Array = Buffer.alloc(0)): void {
  // Keeps reading: closing with unread bytes would reset the connection, and what is under way would be lost.
  socket.resume();
  socket.end(lastBytes, () => {
    const timer = setTimeout(() => socket.destroy(), LINGER_MS).unref();
    socket.once("close", () => clearTimeout(timer));
  });
}
