import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { createTurns } from "@orvane/forgebay-core/create-turns";

/**
 * The SHA-256 of the parts that are there without a gap, from the first one on. Asked after each part, it has little left
 * to read once the last one has come, and nobody waits for the digest of gigabytes.
 */
export function createGrowingDigest(findPart: (partNumber: number) => string | undefined): () => Promise<string> {
  const turns = createTurns();
  const hash = createHash("sha256");
  let next = 1;
  return () =>
    turns.take(async () => {
      for (let path = findPart(next); path !== undefined; path = findPart(next)) {
        for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(chunk);
        next += 1;
      }
      return hash.copy().digest("hex");
    });
}
