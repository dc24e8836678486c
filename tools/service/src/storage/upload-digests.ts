import { createHash, type Hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import type { Upload } from "../model/model.ts";
import type { PartFiles } from "./part-files.ts";

export interface UploadDigests {
  /** The SHA-256 of the parts from the first one up to the first that is missing. */
  update(upload: Upload): Promise<string>;
  /** Makes the next `update` start over, for when a part is replaced. */
  restart(upload: Upload): void;
}

/**
 * Computes digests while the uploads arrive. Call `update` after each part: hardly anything is then left to read after
 * the last one, and nobody waits for the digest of gigabytes.
 */
export function createUploadDigests(files: PartFiles): UploadDigests {
  const digests = new WeakMap<Upload, () => Promise<string>>();
  return {
    async update(upload) {
      const digest = digests.get(upload) ?? follow(upload);
      digests.set(upload, digest);
      try {
        return await digest();
      } catch (error) {
        digests.delete(upload);
        throw error;
      }
    },
    restart: (upload) => void digests.delete(upload),
  };

  function follow(upload: Upload): () => Promise<string> {
    const turns = createTurns();
    const hash = createHash("sha256");
    let next = 1;
    return () =>
      turns.take(async () => {
        for (let path = files.find(upload, next); path; path = files.find(upload, next)) {
          await addFile(hash, path);
          next += 1;
        }
        return hash.copy().digest("hex");
      });
  }
}

export async function digestFile(path: string): Promise<string> {
  const hash = createHash("sha256");
  await addFile(hash, path);
  return hash.digest("hex");
}

async function addFile(hash: Hash, path: string): Promise<void> {
  for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(chunk);
}
