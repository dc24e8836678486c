const SMALLEST = 4_096;

export interface ByteStore {
  /** Keeps as many bytes as there is room for, and returns how many that were. */
  add(chunk: Uint8Array, room?: number): number;
  read(): Buffer;
}

/**
 * Keeps the first bytes of an output in one growing buffer. A list of its chunks would take far more memory, since a
 * chunk may be a single letter.
 */
export function createByteStore(limit: number): ByteStore {
  let bytes = Buffer.alloc(0);
  let length = 0;
  return {
    add(chunk, room = limit) {
      const kept = chunk.subarray(0, Math.min(room, limit - length));
      const needed = length + kept.length;
      if (needed > bytes.length) {
        const larger = Buffer.alloc(Math.min(limit, Math.max(needed, bytes.length * 2, SMALLEST)));
        bytes.copy(larger);
        bytes = larger;
      }
      bytes.set(kept, length);
      length = needed;
      return kept.length;
    },
    read: () => bytes.subarray(0, length),
  };
}
