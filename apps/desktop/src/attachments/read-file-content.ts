import { createHash } from "node:crypto";
import type { FileHandle } from "node:fs/promises";

const CHUNK_BYTES = 1024 ** 2;
/** A larger file could use up the client's memory, and pages couldn't receive it either. */
const MAX_CONTENT_BYTES = 2 * 1024 ** 3 - 1;

/** The first `sizeBytes` of an open file, or all of a shorter one, in a buffer of their own. */
export async function readFileContent(file: FileHandle, sizeBytes: number, signal: AbortSignal): Promise<Buffer> {
  if (sizeBytes > MAX_CONTENT_BYTES) throw new Error("Selected attachment is too large to be read at once.");
  const content = Buffer.allocUnsafeSlow(sizeBytes);
  let length = 0;
  for await (const chunk of readChunks(file, signal)) {
    length += chunk.copy(content, length);
    if (length === sizeBytes) break;
  }
  return content.subarray(0, length);
}

/** Hashes only the first `sizeBytes`, since a log may be growing. */
export async function computeFileSha256(file: FileHandle, sizeBytes: number, signal: AbortSignal): Promise<string> {
  const hash = createHash("sha256");
  let bytesLeft = sizeBytes;
  for await (const chunk of readChunks(file, signal)) {
    hash.update(chunk.subarray(0, bytesLeft));
    bytesLeft -= chunk.length;
    if (bytesLeft <= 0) break;
  }
  return hash.digest("hex");
}

/**
 * A chunk is valid only until the next one, which reuses its memory. The positions are explicit, since an upload may
 * read the same file at the same time.
 */
async function* readChunks(file: FileHandle, signal: AbortSignal): AsyncIterable<Buffer> {
  const memory = Buffer.allocUnsafeSlow(CHUNK_BYTES);
  for (let position = 0; ; ) {
    signal.throwIfAborted();
    const { bytesRead } = await file.read(memory, 0, CHUNK_BYTES, position);
    if (bytesRead === 0) return;
    yield memory.subarray(0, bytesRead);
    position += bytesRead;
  }
}
