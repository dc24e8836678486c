export function encodeBase64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString("base64url");
}

/** The bytes of an unpadded base64url text, or null unless it is the one exact spelling of `byteCount` bytes. */
export function decodeBase64UrlExact(value: unknown, byteCount: number): Uint8Array | null {
  if (typeof value !== "string") {
    return null;
  }
  const bytes = Buffer.from(value, "base64url");
  // Node skips foreign characters and unused bits: only encoding again shows them.
  return bytes.length === byteCount && encodeBase64Url(bytes) === value ? bytes : null;
}

/** A text of 1 to `maxLength` characters without white space at either end. */
export function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= maxLength && value === value.trim();
}
