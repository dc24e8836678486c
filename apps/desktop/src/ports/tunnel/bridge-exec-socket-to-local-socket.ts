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

/** What may wait for a slow reader, on either side, before the sender is held back. */
const MAX_WAITING_BYTES = 1024 * 1024;
/** A client that says one word and waits, as debuggers do, has no request to finish: those come in one piece. */
const LONE_WORD_PAUSE_MS = 500;
/** How long a machine may say nothing to a client that has ended its sending half. The tunnel has no word for that. */
const SILENCE_MS = 1_000;
/** How long a client may keep a connection open that the machine has ended. */
const LINGER_MS = 30_000;

/** Closed without a word on what went wrong. */
const CLEAN_CLOSE_CODES = [1000, 1005];

export type BridgedExecSocket = Pick<
  DirectDaemonProxyExecSocket,
  "addEventListener" | "binaryType" | "close" | "on" | "pause" | "ping" | "readyState" | "resume" | "send"
>;

export interface BridgedConnection {
  localSocket: Socket;
  remotePort: number;
  /** What an HTTP client reads when the machine can't answer. Without it, the connection is reset. */
  unreachableAnswer?: Buffer;
  onConnected?: () => void;
  /** Called once. */
  onDisconnected?: () => void;
}

/**
 * Joins a local client to a machine's port, once the client's first bytes show that no website is behind it. Whoever
 * reads slowly holds back who sends, and whoever ends first lets the other take what is on its way; only an HTTP request
 * that is given up before the machine's port is open never gets there.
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
  /** Null until the client's first bytes are judged. */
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
      // It may still be taking the machine's last bytes.
      localSocket.destroy();
    },
  };

  function open(): void {
    if (isOpen || isOver) return;
    isOpen = true;
    execSocket.send(JSON.stringify({ host: "localhost", port: remotePort }));
    // Who has said everything, or isn't read for now, leaves without a word.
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

  /** The client has said everything, and left or not. */
  function hearOut(): void {
    allowLoneWord();
    if (traffic === "http") answer.findClient();
    if (unsentBytes === 0) execSocket.ping();
  }

  /** The machine has answered all that it got, as far as anyone can tell. */
  function awaitSilence(): void {
    clearTimeout(silenceTimer);
    if (isOver || unsentBytes > 0 || !localSocket.readableEnded) return;
    // A web server may think for long, and this client is still there for its answer.
    if (traffic === "http" && !answer.hasBegun()) return;
    // For a slow reader's sake the machine is held back.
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

  /** False when it was over before. */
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

/** Lets the client take all that was written to it. */
function endGently(socket: Socket, lastBytes: Uint8Array = Buffer.alloc(0)): void {
  // Bytes left unread would turn the end into a reset, which takes back what is on its way.
  socket.resume();
  socket.end(lastBytes, () => {
    const timer = setTimeout(() => socket.destroy(), LINGER_MS).unref();
    socket.once("close", () => clearTimeout(timer));
  });
}
