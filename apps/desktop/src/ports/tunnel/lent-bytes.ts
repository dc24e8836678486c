/** Larger frames are rare, and a buffer for them would stay allocated. */
const MOST_LENT_BYTES = 256 * 1024;

let room = Buffer.alloc(0);
let isLent = false;

/**
 * Decodes base64 into a reused buffer, since a new one for each frame costs a tenth of the speed. The bytes stay valid
 * until they are given back.
 */
export function decodeBase64(text: string): Buffer {
  const length = Buffer.byteLength(text, "base64");
  if (length > MOST_LENT_BYTES) return Buffer.from(text, "base64");
  if (isLent || room.length < length) room = Buffer.allocUnsafeSlow(length);
  isLent = true;
  return room.subarray(0, room.write(text, "base64"));
}

/** Call it when the bytes are no longer needed, so that their buffer can be reused. */
export function giveBack(bytes: Uint8Array): void {
  if (bytes.buffer === room.buffer) isLent = false;
}
