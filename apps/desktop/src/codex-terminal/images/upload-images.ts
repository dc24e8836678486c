/*
 * Sends pictures to the machine through a sequence of requests: a start that announces their
 * metadata, the parts of each picture in order, and a finish that returns the paths. Each request
 * waits for the response to the one before. Responses are checked against what was sent, and
 * anything unexpected throws. After the start has returned a batch that is still open, any failure
 * also aborts that batch.
 */
import { createHash, randomUUID } from "node:crypto";
import { type JsonRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { DesktopCodexTerminalDaemonChannel } from "../desktop-codex-terminal-daemon-channel.ts";
import {
  DIRECT_CONTROL_REQUEST_ID_PLACEHOLDER,
  estimateDirectControlFinishTimeoutMs,
  estimateDirectControlWriteTimeoutMs,
  resolveDirectControlRawPartBytes,
} from "./direct-control-frame-budget.ts";
import type { LocalImage } from "./read-local-image.ts";

export const IMAGE_MAX_COUNT = 10;
const START_TIMEOUT_MS = 15_000;
const ABORT_TIMEOUT_MS = 15_000;
/**
 * Codes that may appear in a message to the user; an error with another code is reported as an
 * invalid result.
 */
const UPLOAD_ERROR_CODES = [
  ...["batch_not_found", "batch_sealed", "checksum_mismatch", "conflict", "image_count_exceeded", "image_too_large"],
  ...["invalid_request", "part_conflict", "part_out_of_order", "protocol_error", "queue_saturated"],
  ...["remote_storage_full", "size_mismatch", "total_size_exceeded", "unsupported_image"],
];

export interface ImageUpload {
  channel: Pick<DesktopCodexTerminalDaemonChannel, "request">;
  clientThreadId: string;
  images: readonly LocalImage[];
  signal: AbortSignal;
}

/** Uploads the pictures to the machine as one batch, and returns their paths there. Aborts a batch that fails. */
export async function uploadImages({ channel, clientThreadId, images, signal }: ImageUpload): Promise<string[]> {
  // Everything but the bytes. The same objects serve later to check the pictures that the machine
  // returns.
  const metadata = images.map(({ bytes: _, ...each }) => each);
  const batch = { clientThreadId, idempotencyKey: randomUUID(), images: metadata };
  const start = await ask("native_agent_image_batch_start_v1", batch, START_TIMEOUT_MS);
  const batchId = readText(start.batchId);
  // Stands before the `try`, since without an id there is no batch to abort.
  requireSound(batchId !== "");
  // The machine already has these pictures.
  if (start.status === "completed") return readRemotePaths(readImages(start), metadata);
  try {
    const targets = readImages(start);
    requireSound(start.status === "ready" && targets.length === images.length);
    // The machine's ids belong to the pictures by position, so both lists must have the same
    // length and order.
    for (const [index, { bytes }] of images.entries()) await sendParts(bytes, targets[index]?.imageId);
    const totalBytes = images.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0);
    const timeoutMs = estimateDirectControlFinishTimeoutMs(totalBytes);
    const finish = await ask("native_agent_image_batch_finish_v1", { batchId }, timeoutMs);
    requireSound(finish.status === "completed" && finish.batchId === batchId);
    return readRemotePaths(readImages(finish), metadata);
  } catch (error) {
    // `ask` doesn't look at the signal, so this is sent even after an abort. If it fails too, the
    // first error is the one to report.
    await ask("native_agent_image_batch_abort_v1", { batchId }, ABORT_TIMEOUT_MS).catch(() => {});
    throw error;
  }

  async function sendParts(bytes: Buffer, imageId: unknown): Promise<void> {
    for (let partIndex = 0, offsetBytes = 0; offsetBytes < bytes.length; partIndex += 1) {
      signal.throwIfAborted();
      const place = { batchId, imageId, partIndex, offsetBytes };
      const type = "native_agent_image_part_write_v1";
      const empty = { type, requestId: DIRECT_CONTROL_REQUEST_ID_PLACEHOLDER, ...place, sizeBytes: 0 };
      // Measures the frame with placeholders as long as the real request id and checksum.
      // `sizeBytes` is measured as one digit but may have seven; the cap of 2 MiB, which is
      // 2,796,204 characters in base64, leaves space for that within 3 MiB.
      const room = resolveDirectControlRawPartBytes({ ...empty, sha256: "0".repeat(64), data: "" });
      const part = bytes.subarray(offsetBytes, offsetBytes + room);
      const sizeBytes = part.length;
      const sha256 = createHash("sha256").update(part).digest("hex");
      const message = { ...place, sizeBytes, sha256, data: part.toString("base64") };
      const answer = await ask(type, message, estimateDirectControlWriteTimeoutMs(sizeBytes));
      // A response for another part, or for fewer bytes, must not move the offset forward.
      const isEchoed = Object.entries({ ...place, sizeBytes }).every(([name, value]) => answer[name] === value);
      requireSound(answer.status === "ok" && isEchoed);
      offsetBytes += sizeBytes;
    }
  }

  async function ask(type: string, fields: object, timeoutMs: number): Promise<Readonly<JsonRecord>> {
    // The response type follows from the request: "native_agent_image_part_write_v1" is answered
    // by "native_agent_image_part_write_result_v1".
    const answer = await channel.request({ type, ...fields }, type.replace(/_v1$/, "_result_v1"), timeoutMs);
    const code = String(readRecord(answer.error).code);
    // Other errors are returned like any response, and then fail the caller's check of the status
    // or the batch id.
    if (answer.status === "error" && UPLOAD_ERROR_CODES.includes(code)) {
      throw new Error(`Codex Terminal could not upload the local image (${code.replaceAll("_", " ")}).`);
    }
    return answer;
  }
}

function readImages({ images }: Readonly<JsonRecord>): JsonRecord[] {
  const list = Array.isArray(images) ? images.map(readRecord) : [];
  // Applies to the start as well as the finish, so an empty list or a picture without an id is
  // refused in both.
  requireSound(list.length >= 1 && list.length <= IMAGE_MAX_COUNT && list.every(({ imageId }) => readText(imageId)));
  return list;
}

function readRemotePaths(images: readonly JsonRecord[], metadata: readonly object[]): string[] {
  requireSound(images.length === metadata.length);
  return images.map((image, index) => {
    // Name, type, checksum and size must all match at the same position, so a path can't end up
    // with the wrong picture.
    const isSame = Object.entries(metadata[index]!).every(([name, value]) => image[name] === value);
    requireSound(isSame && typeof image.path === "string" && image.path.startsWith("/"));
    return image.path as string;
  });
}

function requireSound(isSound: boolean): void {
  if (!isSound) throw new Error("Codex Terminal received an invalid image upload result.");
}
