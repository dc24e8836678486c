import type { Readable } from "node:stream";

export interface Pausable {
  pause(): unknown;
  resume(): unknown;
}

/**
 * A chunk this long means that the program has more to write. Responses to a key are shorter, and are never delayed.
 */
const LONG_PIECE_BYTES = 4_000;
const GATHERING_MS = 4;

/**
 * Passes on output at once, but gathers what follows a long chunk within a few milliseconds, as every message to the
 * page takes time. Passes on nothing while paused.
 */
export function gatherOutput(output: Readable, take: (bytes: Buffer) => void): Pausable {
  let isGathering = false;
  let isPaused = false;
  const read = () => {
    const bytes: Buffer | null = isGathering || isPaused ? null : output.read();
    if (!bytes) return;
    isGathering = bytes.length >= LONG_PIECE_BYTES;
    if (isGathering) {
      setTimeout(() => {
        isGathering = false;
        read();
      }, GATHERING_MS);
    }
    take(bytes);
  };
  output.on("readable", read);
  return {
    pause: () => {
      isPaused = true;
    },
    resume: () => {
      isPaused = false;
      read();
    },
  };
}
