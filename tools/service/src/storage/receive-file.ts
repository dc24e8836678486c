import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { crc32 } from "node:zlib";

/**
 * Writes the content to disk, chunk by chunk, and returns its checksum. `alter` may change a chunk after it was added
 * to the checksum. Content that ends early leaves no file.
 */
export async function receiveFile(path: string, content: Readable, alter: (chunk: Buffer) => void): Promise<string> {
  let checksum = 0;
  try {
    await pipeline(content, inspect, createWriteStream(path, { highWaterMark: 1024 * 1024 }));
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  }
  return checksum.toString(16).padStart(8, "0");

  async function* inspect(chunks: AsyncIterable<Buffer>): AsyncIterable<Buffer> {
    for await (const chunk of chunks) {
      checksum = crc32(chunk, checksum);
      alter(chunk);
      yield chunk;
    }
  }
}
