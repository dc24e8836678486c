/*
 * Checks an upload session that arrives as unknown data and builds a typed one from it, so
 * unexpected fields are dropped. The strategy decides which nested object is read, and the other
 * one is ignored. Each value goes through a small reader that throws an error with the field's
 * name but without its value, since the addresses must not appear in messages.
 */
import { isRecord, readText } from "@orvane/forgebay-core/read-value";

/** Where to upload a file's bytes. The addresses are secrets: anyone who has one can write there. */
export type DesktopObjectTransferUploadSession = { sizeBytes: number; contentType: string } & (
  | { uploadStrategy: "single_put"; singlePutUpload: { uploadUrl: URL } }
  | { uploadStrategy: "multipart"; multipartUpload: { parts: MultipartPart[] } }
);

/**
 * The range includes its start but not its end: parts of 0 to 5 and 5 to 10 touch without sharing
 * a byte.
 */
export interface MultipartPart {
  partNumber: number;
  startByte: number;
  endByteExclusive: number;
  uploadUrl: URL;
}

export function normalizeUploadSession(value: unknown): DesktopObjectTransferUploadSession {
  const session = readObject(value, "upload session");
  // The minimum of 1 means that a session for an empty file is refused.
  const sizeBytes = readInteger(session.sizeBytes, "size", 1);
  const contentType = readText(session.contentType) || "application/octet-stream";
  const uploadStrategy = requireText(session.uploadStrategy, "upload strategy");
  switch (uploadStrategy) {
    case "single_put": {
      const { uploadUrl } = readObject(session.singlePutUpload, "single PUT session");
      const singlePutUpload = { uploadUrl: readUrl(uploadUrl, "single PUT upload URL") };
      return { sizeBytes, contentType, uploadStrategy, singlePutUpload };
    }
    case "multipart": {
      const { parts: values } = readObject(session.multipartUpload, "multipart session");
      if (!Array.isArray(values)) throw new Error("Desktop transfer multipart session is invalid.");
      // Parts may arrive in any order, and consumers get them by ascending number. Sorting changes
      // only the new array from map, not the caller's.
      const parts = values.map(normalizeMultipartPart).sort((a, b) => a.partNumber - b.partNumber);
      if (parts.length === 0) throw new Error("Desktop transfer multipart session has no parts.");
      return { sizeBytes, contentType, uploadStrategy, multipartUpload: { parts } };
    }
    default:
      throw new Error("Desktop transfer upload strategy is unsupported.");
  }
}

function normalizeMultipartPart(value: unknown): MultipartPart {
  const part = readObject(value, "multipart part");
  const partNumber = readInteger(part.partNumber, "multipart part number", 1);
  const startByte = readInteger(part.startByte, "multipart part start", 0);
  const endByteExclusive = readInteger(part.endByteExclusive, "multipart part end", 1);
  // A part has at least one byte: a range of 5 to 5 is refused.
  if (endByteExclusive <= startByte) throw new Error("Desktop transfer multipart part range is invalid.");
  return { partNumber, startByte, endByteExclusive, uploadUrl: readUrl(part.uploadUrl, "multipart part upload URL") };
}

function readObject(value: unknown, name: string): Record<string, unknown> {
  if (!isRecord(value)) throw new Error(`Desktop transfer ${name} is invalid.`);
  return value;
}

function readInteger(value: unknown, name: string, min: 0 | 1): number {
  // Refuses numeric strings, fractions, NaN and integers too large to be exact, so later
  // arithmetic on offsets has no rounding.
  if (Number.isSafeInteger(value) && (value as number) >= min) return value as number;
  throw new Error(`Desktop transfer ${name} must be a ${min ? "positive" : "non-negative"} integer.`);
}

function requireText(value: unknown, name: string): string {
  const text = readText(value);
  if (!text) throw new Error(`Desktop transfer ${name} is invalid.`);
  return text;
}

function readUrl(value: unknown, name: string): URL {
  // Unlike the constructor, URL.parse returns null for an invalid address instead of throwing.
  const url = URL.parse(requireText(value, name));
  // Throws an error of its own, since the parser's would contain the address.
  if (!url) throw new TypeError("Invalid URL");
  // The protocol of a parsed URL is in lower case and includes the colon.
  if (!["http:", "https:"].includes(url.protocol)) throw new Error(`Desktop transfer ${name} must be an HTTP URL.`);
  return url;
}
