/*
 * Sends one byte range of an open file as an HTTP PUT and returns the ETag of the answer.
 * `putFileRange` decides whether a failed attempt is repeated, while `putFileRangeOnce` makes one
 * request and turns its outcome into an ETag or an error. The two are linked by the fields of that
 * error: `statusCode` comes from an HTTP answer and `code` from a broken connection. Every attempt
 * starts again at `startByte`, so progress can fall back to 0.
 */
import { readRecord } from "@orvane/forgebay-core/read-value";
import {
  createPutRequest,
  EXPECTATION_FAILED,
  type FileRange,
  sendFileRange,
} from "@orvane/forgebay-core/send-file-range";
import { withSystemTrustRetry } from "@orvane/forgebay-core/system-trust";
import { delay } from "@orvane/forgebay-core/time-limit";

export interface PutFileRangeOptions extends Omit<FileRange, "onRead"> {
  uploadUrl: URL;
  headers?: Record<string, string>;
  /** Gets the number of bytes that the current attempt has read, starting with 0. */
  onProgress(byteCount: number): void;
  signal: AbortSignal;
}

const DESKTOP_OBJECT_TRANSFER_RETRY_DELAY_MS = 750;
const DESKTOP_OBJECT_TRANSFER_RETRYABLE_SOCKET_CODES: readonly unknown[] = ["ECONNRESET", "EPIPE", "ETIMEDOUT"];
/** How long a request may go without any traffic. */
const IDLE_TIMEOUT_MS = 60_000;

/** Sends a part of a file, and retries once if the connection breaks. Gives the part's ETag. */
export async function putFileRange(range: PutFileRangeOptions): Promise<string> {
  const attempt = (asksFirst = true) =>
    withSystemTrustRetry(() => putFileRangeOnce({ ...range, asksFirst }), { signal: range.signal });
  try {
    return await attempt();
  } catch (error) {
    const { code, statusCode } = readRecord(error);
    // Storage refused the `Expect` header, so the range is sent at once without asking first. If
    // that fails too, its error goes to the caller.
    if (statusCode === EXPECTATION_FAILED) return attempt(false);
    // An answer such as 403 has a `statusCode` but none of these codes, so it isn't repeated.
    if (range.signal.aborted || !DESKTOP_OBJECT_TRANSFER_RETRYABLE_SOCKET_CODES.includes(code)) throw error;
    const { endByteExclusive, startByte } = range;
    const delayMs = DESKTOP_OBJECT_TRANSFER_RETRY_DELAY_MS;
    // The upload URL is left out of the log, since its query can hold a signature.
    console.warn("[desktop-object-transfers] retrying PUT range", {
      attempt: 2,
      code,
      delayMs,
      endByteExclusive,
      startByte,
    });
    await delay(delayMs);
  }
  return attempt();
}

async function putFileRangeOnce({
  asksFirst,
  headers,
  onProgress,
  uploadUrl,
  ...range
}: PutFileRangeOptions & { asksFirst: boolean }): Promise<string> {
  range.signal.throwIfAborted();
  const request = createPutRequest(uploadUrl, range.endByteExclusive - range.startByte, {
    asksFirst,
    headers,
    timeout: IDLE_TIMEOUT_MS,
  });
  // Node only reports an idle request and leaves it open, so it has to be destroyed here. The code
  // makes `putFileRange` treat it like a broken connection.
  request.once("timeout", () =>
    request.destroy(Object.assign(new Error("Desktop transfer upload timed out."), { code: "ETIMEDOUT" })),
  );
  let readBytes = 0;
  const onRead = (byteCount: number) => {
    readBytes += byteCount;
    onProgress(readBytes);
  };
  onProgress(0);
  try {
    const { headers, statusCode, statusMessage } = await sendFileRange(request, { ...range, onRead });
    // Redirects aren't followed: a 307 ends here as a failure.
    if (!statusCode || statusCode < 200 || statusCode > 299) throw createUploadFailure(statusCode, statusMessage);
    // A missing ETag gives an empty string, which only the upload in parts treats as an error.
    return headers.etag?.trim() ?? "";
  } catch (error) {
    throw explainFailure(error);
  }
}

function createUploadFailure(statusCode: number | undefined, statusMessage = ""): Error {
  const message = `Desktop transfer upload failed with status ${statusCode ?? "unknown"}.`;
  return Object.assign(new Error(message), { statusCode: statusCode ?? null, statusMessage });
}

function explainFailure(error: unknown): unknown {
  if ((error as { code?: unknown } | null)?.code === "file_shrank") {
    return new Error("Desktop transfer source file size changed.", { cause: error });
  }
  // If all addresses of a host fail, the error has no message of its own.
  if (error instanceof AggregateError && !error.message) error.message = String(error.errors[0]?.message);
  return error;
}
