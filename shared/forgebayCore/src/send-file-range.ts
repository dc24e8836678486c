import { once } from "node:events";
import type { FileHandle } from "node:fs/promises";
import http, { type ClientRequest, type IncomingMessage } from "node:http";
import https from "node:https";
import { CodedError } from "./coded-error.ts";
import { delay, untilAborted } from "./time-limit.ts";

export interface FileRange {
  /** Read at explicit positions and left open. Nothing reads it any more once the sending has ended. */
  file: FileHandle;
  startByte: number;
  endByteExclusive: number;
  /** Called with the size of each chunk that is handed to the connection, which may not have sent it yet. */
  onRead?(byteCount: number): void;
  signal?: AbortSignal | null;
}

const CHUNK_BYTES = 1024 ** 2;
/** How long to wait for "100 Continue", which not every server sends. */
const CONTINUE_TIMEOUT_MS = 1_000;
/** Time to read the response's body, which isn't used. */
const MAX_ANSWER_MS = 1_000;

/**
 * Sends a part of an open file as the body of a request that `createPutRequest` made, and returns the response,
 * whatever its status. Fails with the code "file_shrank" if the file has become too short, and with "ECONNABORTED" if
 * the server reports success before everything was sent.
 */
export async function sendFileRange(request: ClientRequest, range: FileRange): Promise<IncomingMessage> {
  const answer = readAnswer(request);
  const closed = new Promise<void>((resolve) => request.once("close", resolve));
  // Waits for "100 Continue" first: a server that refuses the request may close the connection when it gets a body, and
  // its response would be lost.
  const sending = Promise.race([once(request, "continue"), delay(CONTINUE_TIMEOUT_MS), closed])
    .then(() => sendBody(request, range, closed))
    .catch((error) => request.destroy(error));
  try {
    return await (range.signal ? untilAborted(answer, range.signal) : answer);
  } finally {
    request.destroy();
    await sending;
  }
}

/** The response of proxies that don't know "100-continue": send the request again without `asksFirst`. */
export const EXPECTATION_FAILED = 417;

export interface PutRequestOptions extends https.RequestOptions {
  headers?: http.OutgoingHttpHeaders;
  /** Asks for "100 Continue", so that the server can refuse the request before the body is sent. On by default. */
  asksFirst?: boolean;
}

/** Follows no redirect: what it sends is meant for this address alone. */
export function createPutRequest(
  url: URL,
  sizeBytes: number,
  { asksFirst = true, headers, ...options }: PutRequestOptions = {},
): ClientRequest {
  return (url.protocol === "http:" ? http : https).request(url, {
    ...options,
    method: "PUT",
    headers: { ...headers, "content-length": sizeBytes, ...(asksFirst && { expect: "100-continue" }) },
  });
}

/** Fills one buffer while the other is sent: new memory for each chunk would take longer than sending it. */
async function sendBody(
  request: ClientRequest,
  { endByteExclusive, file, onRead, startByte }: FileRange,
  closed: Promise<void>,
): Promise<void> {
  const size = Math.min(CHUNK_BYTES, endByteExclusive - startByte);
  const chunks = Array.from({ length: 2 }, () => ({ buffer: Buffer.allocUnsafeSlow(size), sent: Promise.resolve() }));
  for (let position = startByte; position < endByteExclusive; ) {
    const chunk = chunks.shift()!;
    chunks.push(chunk);
    await Promise.race([chunk.sent, closed]);
    if (request.destroyed) return;
    const { bytesRead } = await file.read(chunk.buffer, 0, Math.min(size, endByteExclusive - position), position);
    if (request.destroyed) return;
    if (bytesRead === 0) throw new CodedError("The file has become shorter.", "file_shrank");
    position += bytesRead;
    chunk.sent = new Promise((resolve) => request.write(chunk.buffer.subarray(0, bytesRead), () => resolve()));
    onRead?.(bytesRead);
  }
  request.end();
}

async function readAnswer(request: ClientRequest): Promise<IncomingMessage> {
  // Ignores later errors, which say nothing new.
  request.on("error", () => {});
  const [response] = (await once(request, "response")) as [IncomingMessage];
  const { statusCode = 0 } = response;
  if (statusCode < 200 || statusCode > 299) return response;
  if (!request.writableFinished) throw new CodedError("The upload was answered before its end.", "ECONNABORTED");
  // Once the response is read to its end, the connection can be used for the next request.
  await once(response.resume(), "end", { signal: AbortSignal.timeout(MAX_ANSWER_MS) }).catch(() => {});
  return response;
}
