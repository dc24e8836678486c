import { createHash, randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import type { WebSocket } from "ws";
import { type ExpectedRecord, findMismatch, isSha256, isSize } from "../../find-mismatch.ts";
import type { Frame } from "../tcp-tunnels.ts";

export interface ImageBatchesOptions {
  /** Resolves to the folder that serves as the machine's disk. */
  resolveDisk(): Promise<string>;
  socket: Pick<WebSocket, "send">;
}

interface Image {
  imageId: string;
  metadata: { mimeType: string; name: string; sha256: string; sizeBytes: number };
  parts: Buffer[];
}

const METADATA = {
  mimeType: (value: unknown) => value === "image/png" || value === "image/jpeg",
  name: (value: unknown) => typeof value === "string" && /^[\w.-]+\.(png|jpg)$/.test(value),
  sha256: isSha256,
  sizeBytes: isSize,
};
const isOffset = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;
const isImageList = (value: unknown) =>
  Array.isArray(value) &&
  value.length >= 1 &&
  value.length <= 10 &&
  value.every((each) => !findMismatch(each, METADATA));

const REQUESTS: Record<string, ExpectedRecord> = {
  native_agent_image_batch_start_v1: {
    clientThreadId: isFilledText,
    idempotencyKey: isFilledText,
    images: isImageList,
  },
  native_agent_image_part_write_v1: {
    ...{ batchId: isFilledText, imageId: isFilledText, partIndex: isOffset, offsetBytes: isOffset },
    ...{ sizeBytes: isSize, sha256: isSha256, data: isFilledText },
  },
  native_agent_image_batch_finish_v1: { batchId: isFilledText },
  native_agent_image_batch_abort_v1: { batchId: isFilledText },
};

/** Receives the pictures of a person's messages in parts, and saves them only if all are complete. */
export function createImageBatches({ resolveDisk, socket }: ImageBatchesOptions) {
  const batches = new Map<unknown, Image[]>();
  const work: Record<string, (frame: Frame) => object | Promise<object>> = {
    native_agent_image_batch_start_v1: start,
    native_agent_image_part_write_v1: write,
    native_agent_image_batch_finish_v1: finish,
    native_agent_image_batch_abort_v1: ({ batchId }) => ({ status: batches.delete(batchId) ? "ok" : "gone" }),
  };

  return {
    /** Answers a frame. Returns false if it has nothing to do with pictures. */
    receive(frame: Frame): boolean {
      const type = String(frame.type);
      if (!Object.hasOwn(REQUESTS, type)) return false;
      void answer(type, frame);
      return true;
    },
  };

  async function answer(type: string, frame: Frame): Promise<void> {
    const mismatch = findMismatch(frame, { type, requestId: isFilledText, ...REQUESTS[type] });
    const outcome = mismatch === null ? await work[type]!(frame) : refuse("invalid_request");
    const result = { type: type.replace(/_v1$/, "_result_v1"), requestId: frame.requestId, ...outcome };
    socket.send(JSON.stringify(result));
  }

  function start({ images }: Frame): object {
    const batchId = randomUUID();
    const batch = (images as Image["metadata"][]).map((metadata) => ({ imageId: randomUUID(), metadata, parts: [] }));
    batches.set(batchId, batch);
    return { status: "ready", batchId, images: batch.map(({ imageId }) => ({ imageId })) };
  }

  function write({ batchId, data, imageId, offsetBytes, partIndex, sha256, sizeBytes }: Frame): object {
    const image = batches.get(batchId)?.find((each) => each.imageId === imageId);
    if (!image) return refuse("batch_not_found");
    const part = Buffer.from(String(data), "base64");
    if (partIndex !== image.parts.length || offsetBytes !== sizeOf(image.parts)) return refuse("part_out_of_order");
    if (part.length !== sizeBytes) return refuse("size_mismatch");
    if (hash(part) !== sha256) return refuse("checksum_mismatch");
    image.parts.push(part);
    return { status: "ok", batchId, imageId, partIndex, offsetBytes, sizeBytes };
  }

  async function finish({ batchId }: Frame): Promise<object> {
    const batch = batches.get(batchId);
    if (!batch) return refuse("batch_not_found");
    const isWhole = ({ metadata, parts }: Image) => hash(Buffer.concat(parts)) === metadata.sha256;
    if (!batch.every(isWhole)) return refuse("checksum_mismatch");
    batches.delete(batchId);
    const folder = join(await resolveDisk(), "pictures", String(batchId));
    await mkdir(folder, { recursive: true });
    const images = batch.map(({ imageId, metadata }) => ({ imageId, ...metadata, path: join(folder, metadata.name) }));
    await Promise.all(images.map(({ path }, index) => writeFile(path, batch[index]!.parts)));
    return { status: "completed", batchId, images };
  }
}

function refuse(code: string): object {
  return { status: "error", error: { code } };
}

function sizeOf(parts: readonly Buffer[]): number {
  return parts.reduce((sum, { length }) => sum + length, 0);
}

function hash(bytes: Buffer): string {
  return createHash("sha256").update(bytes).digest("hex");
}
