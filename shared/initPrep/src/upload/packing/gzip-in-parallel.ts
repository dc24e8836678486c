import { promisify } from "node:util";
import { constants, crc32, deflateRaw } from "node:zlib";

const deflate = promisify(deflateRaw);

const CHUNK_BYTES = 512 * 1024;
/** Room for a whole compressed chunk, even one that grew, so that it comes back in one piece. */
const OUTPUT_BYTES = CHUNK_BYTES + 128 * 1024;
/** Chunks compressed at a time. Leaves one of the four threads in Node.js's pool for file access. */
const CONCURRENCY = 3;
/** How far back compressed data may refer. */
const WINDOW_BYTES = 32 * 1024;

/** Names no file, time or system, so that two archives of the same content are equal. */
const HEADER = Buffer.from([0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 0xff]);

/**
 * Compresses with several threads, into one ordinary gzip stream. The end of each chunk is the dictionary for the next,
 * so that the result is hardly larger than that of a single thread.
 */
export async function* gzipInParallel(content: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  const compressing: Promise<Buffer>[] = [];
  let window: Buffer | undefined;
  let checksum = 0;
  let size = 0;
  yield HEADER;
  for await (const chunk of cutIntoChunks(content)) {
    const compressed = deflate(chunk, {
      chunkSize: OUTPUT_BYTES,
      dictionary: window,
      finishFlush: constants.Z_SYNC_FLUSH,
    });
    // Prevents an unhandled rejection: a failure is thrown only later, where the chunk is awaited.
    compressed.catch(() => {});
    compressing.push(compressed);
    window = chunk.subarray(-WINDOW_BYTES);
    checksum = crc32(chunk, checksum);
    size += chunk.length;
    if (compressing.length === CONCURRENCY) yield await compressing.shift()!;
  }
  for (const compressed of compressing) yield await compressed;
  yield await deflate(Buffer.alloc(0));
  const trailer = Buffer.alloc(8);
  trailer.writeUInt32LE(checksum, 0);
  trailer.writeUInt32LE(size % 2 ** 32, 4);
  yield trailer;
}

async function* cutIntoChunks(content: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let parts: Buffer[] = [];
  let size = 0;
  for await (const part of content) {
    parts.push(part);
    size += part.length;
    if (size < CHUNK_BYTES) continue;
    yield Buffer.concat(parts);
    parts = [];
    size = 0;
  }
  if (size > 0) yield Buffer.concat(parts);
}
