import { constants } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";

const HEAD_MAX_BYTES = 1_048_576;
const TAIL_MAX_BYTES = 65_536;
/** Enough for the scan of most transcripts. One large read is faster than several small ones. */
const FIRST_READ_BYTES = 98_304;

/** Reads the start and the end of a transcript: the files are too large to read whole. Throws if it can't be read. */
export interface Transcript {
  filePath: string;
  readHead(maxBytes: number): Promise<Buffer>;
  readTail(maxBytes: number): Promise<Buffer>;
}

/** Buffers to reuse: allocating one takes far longer than reading a file into it. */
const spareMemory: Buffer[] = [];

/** Opens a transcript while `look` runs. Keep none of its buffers: the next transcript reuses their memory. */
export async function withTranscript<Result>(
  filePath: string,
  look: (transcript: Transcript) => Promise<Result>,
): Promise<Result> {
  const memory = spareMemory.pop() ?? Buffer.allocUnsafe(HEAD_MAX_BYTES + TAIL_MAX_BYTES);
  let opened: Promise<FileHandle> | undefined;
  let headBytes = 0;
  let isWhole = false;
  try {
    return await look({ filePath, readHead, readTail });
  } finally {
    spareMemory.push(memory);
    await opened?.then(
      (file) => file.close(),
      () => {},
    );
  }

  async function readHead(maxBytes: number): Promise<Buffer> {
    if (headBytes < maxBytes && !isWhole) {
      const file = await openOnce();
      const length = Math.max(maxBytes, FIRST_READ_BYTES) - headBytes;
      const { bytesRead } = await file.read(memory, headBytes, length, headBytes);
      headBytes += bytesRead;
      isWhole = bytesRead < length;
    }
    return memory.subarray(0, Math.min(maxBytes, headBytes));
  }

  async function readTail(maxBytes: number): Promise<Buffer> {
    const file = await openOnce();
    const { size } = await file.stat();
    const length = Math.min(size, maxBytes);
    const { bytesRead } = await file.read(memory, HEAD_MAX_BYTES, length, size - length);
    return memory.subarray(HEAD_MAX_BYTES, HEAD_MAX_BYTES + bytesRead);
  }

  function openOnce(): Promise<FileHandle> {
    // Without O_NONBLOCK, opening a pipe would wait until somebody writes into it.
    opened ??= open(filePath, constants.O_RDONLY | constants.O_NONBLOCK);
    return opened;
  }
}
