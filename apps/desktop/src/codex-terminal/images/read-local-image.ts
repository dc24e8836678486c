/*
 * Reads one local PNG or JPEG into memory, along with the metadata that describes it to the
 * machine. The path is examined before opening, the open handle before reading, and both again
 * afterwards; any difference between these states rejects the picture. The format comes from the
 * first bytes, not from the file's name.
 */
import { createHash } from "node:crypto";
import type { BigIntStats } from "node:fs";
import { constants, type FileHandle, lstat, open } from "node:fs/promises";
import { resolve } from "node:path";

export const IMAGE_MAX_BYTES = 20 * 1024 ** 2;
const IMAGE_READ_CHUNK_BYTES = 64 * 1024;
const CHANGED = "The local image changed while Codex was reading it.";

const FORMATS = [
  { extension: "png", mimeType: "image/png", signature: Buffer.from("89504e470d0a1a0a", "hex") },
  { extension: "jpg", mimeType: "image/jpeg", signature: Buffer.from("ffd8ff", "hex") },
] as const;

export interface LocalImage {
  bytes: Buffer;
  mimeType: "image/jpeg" | "image/png";
  name: string;
  sha256: string;
  sizeBytes: number;
}

/** Reads a picture that a frame names. Throws if it isn't a regular file, or changes while it's read. */
export async function readLocalImage({
  cwd,
  index,
  path: given,
  signal,
}: {
  cwd: string;
  /** The picture's position among those of its frame. */
  index: number;
  path: string;
  signal: AbortSignal;
}): Promise<LocalImage> {
  signal.throwIfAborted();
  const path = resolve(cwd, given);
  const first = await lstat(path, { bigint: true }).catch(failToRead);
  // `lstat` doesn't follow symlinks, so a link is refused here even if it leads to a picture.
  if (!first.isFile() || first.size > IMAGE_MAX_BYTES) throw new Error("Codex Terminal cannot use that local image.");

  // The file may have been replaced since: by a symlink, or by a named pipe, which would block.
  const file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK).catch(failToRead);
  try {
    // From here on the handle counts, not the path: this proves that the opened file is the one
    // examined above.
    const opened = await file.stat({ bigint: true });
    if (!isSameFile(first, opened)) throw new Error(CHANGED);
    const bytes = await readAll(file, signal);
    // The path may lead to another file by now while the handle still reads the old one, so both
    // are compared.
    const last = await lstat(path, { bigint: true }).catch(() => null);
    if (!last || !isSameFile(opened, last) || !isSameFile(opened, await file.stat({ bigint: true }))) {
      throw new Error(CHANGED);
    }
    const format = FORMATS.find(({ signature }) => bytes.subarray(0, signature.length).equals(signature));
    if (!format) throw new Error("Codex Terminal supports local PNG and JPEG images.");
    return {
      bytes,
      mimeType: format.mimeType,
      name: `terminal-image-${index + 1}.${format.extension}`,
      sha256: createHash("sha256").update(bytes).digest("hex"),
      sizeBytes: bytes.length,
    };
  } finally {
    // A failure to close must not replace the result or the error of the block above.
    await file.close().catch(() => {});
  }
}

function failToRead(cause: unknown): never {
  throw new Error("Codex Terminal could not read that local image.", { cause });
}

async function readAll(file: FileHandle, signal: AbortSignal): Promise<Buffer> {
  const chunks: Buffer[] = [];
  for (let size = 0; size <= IMAGE_MAX_BYTES; ) {
    signal.throwIfAborted();
    // Asks for at most one byte beyond the limit. A file of exactly 20 MiB fills 320 chunks, then
    // a read of one byte returns 0 and ends the loop; if that byte exists, the size passes the
    // limit and the loop falls through to the error.
    const chunk = Buffer.allocUnsafe(Math.min(IMAGE_READ_CHUNK_BYTES, IMAGE_MAX_BYTES + 1 - size));
    const { bytesRead } = await file.read(chunk, 0, chunk.length, size);
    if (bytesRead === 0) return Buffer.concat(chunks);
    // Keeps just the filled part, as `allocUnsafe` leaves old memory in the rest.
    chunks.push(chunk.subarray(0, bytesRead));
    size += bytesRead;
  }
  throw new Error("That local image is larger than 20 MiB.");
}

function isSameFile(one: BigIntStats, other: BigIntStats): boolean {
  // The nanosecond times exist only in stats that were read with `bigint: true`.
  const marks = ["dev", "ino", "size", "mtimeNs", "ctimeNs"] as const;
  return other.isFile() && marks.every((mark) => one[mark] === other[mark]);
}
