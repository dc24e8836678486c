import { once } from "node:events";
import { type FileHandle, open } from "node:fs/promises";
import http, { type ClientRequest, type IncomingMessage } from "node:http";
import https from "node:https";
import { delay, untilAborted } from "@orvane/forgebay-core/time-limit";
import {
  createDesktopInitBundleUploadError,
  createUploadConnectError,
  createUploadConnectTimeoutError,
  createUploadEarlyAnswerError,
  createUploadTimeoutError,
} from "./upload-errors.ts";
import { UPLOAD_TIMING, type UploadTiming } from "./upload-timing.ts";

export interface PutFileRangeOptions {
  filePath: string;
  startByte?: number;
  endByteExclusive: number;
  /** Whoever has it may write there. */
  uploadUrl: string;
  headers?: Readonly<Record<string, string>>;
  /** Hears of each chunk that goes to the connection. */
  onBytes?(count: number): void;
  signal?: AbortSignal | null;
  timing?: UploadTiming;
}

export interface PutFileRangeResult {
  ok: true;
  etag: string | null;
  statusCode: number;
}

const CHUNK_BYTES = 1024 ** 2;
/** The host's addresses are tried one after the other, each for this long. */
const ADDRESS_ATTEMPTS = { autoSelectFamily: true, autoSelectFamilyAttemptTimeout: 2_000 };
/** Not every server says that it is ready. */
const CONTINUE_TIMEOUT_MS = 1_000;
/** For the answer's body, which says nothing. */
const MAX_ANSWER_MS = 1_000;

/** Sends a part of a file in one request, and holds only a chunk of it in memory. Follows no redirect. */
export async function putFileRange({
  endByteExclusive,
  filePath,
  headers,
  onBytes = () => {},
  signal,
  startByte = 0,
  timing = UPLOAD_TIMING,
  uploadUrl,
}: PutFileRangeOptions): Promise<PutFileRangeResult> {
  signal?.throwIfAborted();
  const url = URL.parse(uploadUrl);
  // The parser's own error repeats the address.
  if (!url) throw new Error("Desktop init upload URL is invalid.");
  const file = await open(filePath);
  let request: ClientRequest | undefined;
  let watch: ConnectionWatch | undefined;
  try {
    request = (url.protocol === "http:" ? http : https).request(url, {
      method: "PUT",
      headers: { ...headers, "content-length": endByteExclusive - startByte, expect: "100-continue" },
      ...ADDRESS_ATTEMPTS,
    });
    watch = watchConnection(request, { host: url.hostname, onBytes, timing });
    const answer = readAnswer(request);
    const range = { startByte, endByteExclusive, onRead: watch.count };
    // Whoever refuses an address may hang up on what is sent after it, and the refusal would be lost.
    Promise.race([once(request, "continue"), delay(CONTINUE_TIMEOUT_MS)])
      .then(() => sendRange(request!, file, range))
      .catch((error) => request?.destroy(error));
    return await (signal ? untilAborted(answer, signal) : answer);
  } catch (error) {
    throw error instanceof AggregateError ? createUploadConnectError(url.hostname, error) : error;
  } finally {
    watch?.end();
    request?.destroy();
    await file.close().catch(() => {});
  }
}

/** One chunk is read while the other is sent: new memory for each would cost more than the sending. */
async function sendRange(
  request: ClientRequest,
  file: FileHandle,
  { startByte, endByteExclusive, onRead }: { startByte: number; endByteExclusive: number; onRead(count: number): void },
): Promise<void> {
  const chunks = Array.from({ length: 2 }, () => ({
    buffer: Buffer.allocUnsafeSlow(CHUNK_BYTES),
    sent: Promise.resolve(),
  }));
  for (let position = startByte; position < endByteExclusive; ) {
    const chunk = chunks.shift()!;
    chunks.push(chunk);
    await chunk.sent;
    const length = Math.min(CHUNK_BYTES, endByteExclusive - position);
    const { bytesRead } = await file.read(chunk.buffer, 0, length, position);
    if (bytesRead === 0) throw new Error("The encrypted bundle is shorter than it was.");
    position += bytesRead;
    chunk.sent = new Promise((resolve) => request.write(chunk.buffer.subarray(0, bytesRead), () => resolve()));
    onRead(bytesRead);
  }
  request.end();
}

async function readAnswer(request: ClientRequest): Promise<PutFileRangeResult> {
  // Those after the outcome say nothing new.
  request.on("error", () => {});
  const [response] = (await once(request, "response")) as [IncomingMessage];
  const { headers, statusCode = 0 } = response;
  if (statusCode < 200 || statusCode > 299) throw createDesktopInitBundleUploadError(statusCode);
  if (!request.writableFinished) throw createUploadEarlyAnswerError();
  // It says that storage has everything. Read to its end, the connection serves the next request too.
  await once(response.resume(), "end", { signal: AbortSignal.timeout(MAX_ANSWER_MS) }).catch(() => {});
  return { ok: true, etag: headers.etag ?? null, statusCode };
}

interface ConnectionWatch {
  count(bytes: number): void;
  end(): void;
}

/** Ends a request that makes no progress. What was read before the connection stands counts from then on. */
function watchConnection(
  request: ClientRequest,
  { host, onBytes, timing }: { host: string; onBytes(count: number): void; timing: UploadTiming },
): ConnectionWatch {
  let isConnected = false;
  let waitingBytes = 0;
  const timeOut = () => request.destroy(createUploadTimeoutError());
  let timer = setTimeout(() => request.destroy(createUploadConnectTimeoutError(host)), timing.connectTimeoutMs);

  request.once("socket", (socket) => {
    if (request.reusedSocket) connect();
    else socket.once("encrypted" in socket ? "secureConnect" : "connect", connect);
  });
  // An answer that trickles in would count as traffic for ever.
  request.once("finish", () => {
    clearTimeout(timer);
    timer = setTimeout(timeOut, timing.idleTimeoutMs);
  });
  return {
    count(bytes) {
      if (isConnected) onBytes(bytes);
      else waitingBytes += bytes;
    },
    end: () => clearTimeout(timer),
  };

  function connect() {
    clearTimeout(timer);
    isConnected = true;
    request.setTimeout(timing.idleTimeoutMs, timeOut);
    if (waitingBytes > 0) onBytes(waitingBytes);
  }
}
