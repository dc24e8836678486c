import type { Readable } from "node:stream";

export interface Pausable {
  pause(): unknown;
  resume(): unknown;
}

/** Programs write so much at a time when they have more to say. Answers to a key are shorter, and never wait. */
const LONG_PIECE_BYTES = 4_000;
const GATHERING_MS = 4;

/**
 * Gives what comes at once, and what follows a long piece closely all together: the way to the page takes a while for each.
 * Nothing comes while it is paused.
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
