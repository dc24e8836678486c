/*
 * Encrypts a stream into a file and returns the key together with what it takes to check and open
 * that file. Each chunk is encrypted, hashed and counted on its way to disk, so the content is
 * neither held in memory as a whole nor read a second time. A file already on disk can be hashed
 * separately, in the same format as the ciphertext hash.
 */
import { createCipheriv, createHash, randomBytes } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";

export interface EncryptedBundleResult {
  /** Decrypts the bundle. The key never leaves this computer unencrypted. */
  dataKey: Buffer;
  dataKeySha256: string;
  ivBase64: string;
  authTagBase64: string;
  encryptedSizeBytes: number;
  ciphertextSha256: string;
}

const CHUNK_BYTES = 1024 ** 2;

/** Encrypts the content with AES-256-GCM and a new key. The file holds only the ciphertext, which has the same size. */
export async function encryptBundle({
  content,
  outputPath,
  signal,
}: {
  content: AsyncIterable<Buffer>;
  outputPath: string;
  signal?: AbortSignal;
}): Promise<EncryptedBundleResult> {
  // GCM breaks if a key and IV pair is used twice; a new key for each call rules that out.
  const [dataKey, iv] = [randomBytes(32), randomBytes(12)];
  const cipher = createCipheriv("aes-256-gcm", dataKey, iv);
  const ciphertext = createHash("sha256");
  let encryptedSizeBytes = 0;
  // If the content fails or the signal aborts, this rejects and leaves a partial file, which
  // `packBundle` deletes.
  await pipeline(
    content,
    async function* encrypt(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        const encrypted = cipher.update(chunk);
        ciphertext.update(encrypted);
        encryptedSizeBytes += encrypted.length;
        yield encrypted;
      }
      // Adds no bytes in GCM, but `getAuthTag` below throws unless it has run.
      cipher.final();
    },
    createWriteStream(outputPath, { mode: PRIVATE_FILE.mode, highWaterMark: CHUNK_BYTES }),
    { signal },
  );
  return {
    dataKey,
    dataKeySha256: createHash("sha256").update(dataKey).digest("hex"),
    ivBase64: iv.toString("base64"),
    authTagBase64: cipher.getAuthTag().toString("base64"),
    encryptedSizeBytes,
    ciphertextSha256: ciphertext.digest("hex"),
  };
}

export async function sha256File(path: string, { signal }: { signal?: AbortSignal } = {}): Promise<string> {
  const hash = createHash("sha256");
  for await (const chunk of createReadStream(path, { highWaterMark: CHUNK_BYTES, signal })) hash.update(chunk);
  return hash.digest("hex");
}
