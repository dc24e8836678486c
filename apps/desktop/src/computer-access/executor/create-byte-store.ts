const SMALLEST = 4_096;

export interface ByteStore {
  /** Keeps as much as there is room for, and says how much that was. */
  add(chunk: Uint8Array, room?: number): number;
  read(): Buffer;
}

/** The first bytes of an output, in as much memory as they need: a list of chunks could be a list of single letters. */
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
