import { randomUUID } from "node:crypto";
import { createReadStream, createWriteStream, existsSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { crc32 } from "node:zlib";
import type { StoredPart, Upload } from "../model/model.ts";

export interface PartFiles {
  add(upload: Upload): void;
  has(upload: Upload): boolean;
  remove(upload: Upload): Promise<void>;
  /** Puts what arrives on disk; fails without a trace when it ends early. `alter` may change it on the way. */
  receive(upload: Upload, content: Readable, alter: (chunk: Buffer) => void): Promise<StoredPart>;
  /** The path of a part that has arrived. */
  find(upload: Upload, partNumber: number): string | undefined;
  /** All parts, one after the other. */
  read(upload: Upload): AsyncIterable<Buffer>;
}

const WEEK_MS = 7 * 24 * 3_600_000;

/** Parts of uploads on disk: a folder for each upload, a file for each part. */
export function createPartFiles(folder: string): PartFiles {
  removeForgotten();
  const folderOf = ({ uploadId }: Upload) => join(folder, uploadId);

  const files: PartFiles = {
    add: (upload) => void mkdirSync(folderOf(upload), { recursive: true }),
    has: (upload) => existsSync(folderOf(upload)),
    remove: (upload) => rm(folderOf(upload), { recursive: true, force: true, maxRetries: 5 }),
    async receive(upload, content, alter) {
      const file = randomUUID();
      const path = join(folderOf(upload), file);
      let checksum = 0;
      try {
        await pipeline(content, inspect, createWriteStream(path, { highWaterMark: 1024 * 1024 }));
      } catch (error) {
        await rm(path, { force: true });
        throw error;
      }
      return { etag: `"${checksum.toString(16).padStart(8, "0")}"`, file };

      async function* inspect(chunks: AsyncIterable<Buffer>): AsyncIterable<Buffer> {
        for await (const chunk of chunks) {
          checksum = crc32(chunk, checksum);
          alter(chunk);
          yield chunk;
        }
      }
    },
    find(upload, partNumber) {
      const part = upload.parts[partNumber];
      return part && join(folderOf(upload), part.file);
    },
    async *read(upload) {
      for (const { file } of Object.values(upload.parts)) yield* createReadStream(join(folderOf(upload), file));
    },
  };
  return files;

  /** Nobody comes back for an upload after a week, and a few of them fill a disk. */
  function removeForgotten(): void {
    if (!existsSync(folder)) return;
    for (const name of readdirSync(folder)) {
      const path = join(folder, name);
      if (statSync(path).mtimeMs < Date.now() - WEEK_MS) rmSync(path, { recursive: true, force: true });
    }
  }
}
