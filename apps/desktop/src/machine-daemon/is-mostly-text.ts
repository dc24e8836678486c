/** More bytes than any daemon's frame has outside of its strings. */
const MOST_BYTES_BESIDES = 1024 * 1024;
const QUOTE = 0x22;
const BACKSLASH = 0x5c;

/** Whether JSON can be parsed quickly: strings of any length can, but millions of tiny values take minutes. */
export function isMostlyText(json: Buffer): boolean {
  if (json.length <= MOST_BYTES_BESIDES) return true;
  let bytesBesides = 0;
  for (let position = 0; position < json.length && bytesBesides <= MOST_BYTES_BESIDES; ) {
    const start = findOrEnd(json, position);
    bytesBesides += start - position + 1;
    position = findTextEnd(json, start + 1) + 1;
  }
  return bytesBesides <= MOST_BYTES_BESIDES;
}

function findTextEnd(json: Buffer, start: number): number {
  for (let position = start; ; position++) {
    position = findOrEnd(json, position);
    let backslashes = 0;
    while (json[position - 1 - backslashes] === BACKSLASH) backslashes++;
    // An odd number of backslashes makes the quote a part of the string.
    if (backslashes % 2 === 0 || position === json.length) return position;
  }
}

function findOrEnd(json: Buffer, position: number): number {
  const found = json.indexOf(QUOTE, position);
  return found < 0 ? json.length : found;
}
