/** Keeps the latest output of a terminal, exactly up to its limit. */
export function createOutputReplay(limitBytes: number) {
  // Not filled with zeros, so it takes up memory only as output arrives.
  const ring = Buffer.allocUnsafeSlow(limitBytes);
  let writtenBytes = 0;
  return {
    append(chunk: Buffer): void {
      const kept = chunk.subarray(-limitBytes);
      const begin = (writtenBytes + chunk.length - kept.length) % limitBytes;
      const copied = kept.copy(ring, begin);
      kept.copy(ring, 0, copied);
      writtenBytes += chunk.length;
    },
    read(): Buffer {
      if (writtenBytes <= limitBytes) return ring.subarray(0, writtenBytes);
      const end = writtenBytes % limitBytes;
      return Buffer.concat([ring.subarray(end), ring.subarray(0, end)]);
    },
  };
}
