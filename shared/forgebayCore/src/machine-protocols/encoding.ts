function encodeBase64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString("base64url");
}

/** Decodes an unpadded base64url text. Returns null if encoding the result gives another text. */
export function decodeBase64Url(value: unknown): Uint8Array | null {
  if (typeof value !== "string" || value === "") {
    return null;
  }
  const bytes = Buffer.from(value, "base64url");
  // Node skips foreign characters and unused bits: only encoding again shows them.
  return encodeBase64Url(bytes) === value ? bytes : null;
}

/** Like `decodeBase64Url`, but also null for another number of bytes. */
export function decodeBase64UrlExact(value: unknown, byteCount: number): Uint8Array | null {
  const bytes = decodeBase64Url(value);
  return bytes?.length === byteCount ? bytes : null;
}

/** A text of 1 to `maxLength` characters without white space at either end. */
export function isBoundedText(value: unknown, maxLength: number): value is string {
  return typeof value === "string" && value.length > 0 && value.length <= maxLength && value === value.trim();
}
