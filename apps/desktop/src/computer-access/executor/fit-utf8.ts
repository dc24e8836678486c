/** The longest prefix of a text that fits into `maxBytes` without splitting a character. */
export function fitUtf8(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const bytes = Buffer.from(text);
  let end = Math.max(0, maxBytes);
  while (end > 0 && isInsideCharacter(bytes[end]!)) end--;
  return bytes.toString("utf8", 0, end);
}

function isInsideCharacter(byte: number): boolean {
  return (byte & 0b1100_0000) === 0b1000_0000;
}
