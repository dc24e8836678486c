import { open } from "node:fs/promises";
import type { ClientRequest } from "node:http";
import { createPutRequest, sendFileRange } from "@orvane/forgebay-core/send-file-range";
import {
  createDesktopInitBundleUploadError,
  createUploadConnectError,
  createUploadConnectTimeoutError,
  createUploadTimeoutError,
} from "./upload-errors.ts";
import { UPLOAD_TIMING, type UploadTiming } from "./upload-timing.ts";

export interface PutFileRangeOptions {
  filePath: string;
  startByte?: number;
  endByteExclusive: number;
  /** A secret: anyone who has the URL can write there. */
  uploadUrl: string;
  headers?: Readonly<Record<string, string>>;
  asksFirst?: boolean;
  /** Called with the size of each chunk that is sent. */
  onBytes?(count: number): void;
  signal?: AbortSignal | null;
  timing?: UploadTiming;
}

export interface PutFileRangeResult {
  ok: true;
  etag: string | null;
  statusCode: number;
}

/** The host's addresses are tried one after the other, each for this long. */
const ADDRESS_ATTEMPTS = { autoSelectFamily: true, autoSelectFamilyAttemptTimeout: 2_000 };

/** Sends a part of a file in one request, and holds only a chunk of it in memory. Follows no redirect. */
export async function putFileRange({
  asksFirst,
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
  // `new URL` would throw an error that repeats the URL.
  if (!url) throw new Error("Desktop init upload URL is invalid.");
  const file = await open(filePath);
  let watch: ConnectionWatch | undefined;
  try {
    const request = createPutRequest(url, endByteExclusive - startByte, { asksFirst, headers, ...ADDRESS_ATTEMPTS });
    watch = watchConnection(request, { host: url.hostname, onBytes, timing });
    const answer = await sendFileRange(request, { file, startByte, endByteExclusive, onRead: watch.count, signal });
    const statusCode = answer.statusCode ?? 0;
    if (statusCode < 200 || statusCode > 299) throw createDesktopInitBundleUploadError(statusCode);
    return { ok: true, etag: answer.headers.etag ?? null, statusCode };
  } catch (error) {
    throw error instanceof AggregateError ? createUploadConnectError(url.hostname, error) : error;
  } finally {
    watch?.end();
    await file.close().catch(() => {});
  }
}

interface ConnectionWatch {
  count(bytes: number): void;
  end(): void;
}

/** Ends a request that makes no progress. Counts bytes as sent only once it is connected. */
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
  // A fixed limit for the response: if it trickles in, the idle timeout never fires.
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
