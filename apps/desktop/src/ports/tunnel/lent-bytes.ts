/** Large frames are rare, and their room would stay for good. */
const MOST_LENT_BYTES = 256 * 1024;

let room = Buffer.alloc(0);
let isLent = false;

/** Decodes base64 to where earlier bytes were that have gone on: new room for each frame costs a tenth of the speed. */
export function decodeBase64(text: string): Buffer {
  const length = Buffer.byteLength(text, "base64");
  if (length > MOST_LENT_BYTES) return Buffer.from(text, "base64");
  if (isLent || room.length < length) room = Buffer.allocUnsafeSlow(length);
  isLent = true;
  return room.subarray(0, room.write(text, "base64"));
}

/** For whoever needs such bytes no longer. All others keep theirs. */
export function giveBack(bytes: Uint8Array): void {
  if (bytes.buffer === room.buffer) isLent = false;
}
