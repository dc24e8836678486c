import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { CompletedMultipartPart, MultipartPartRange } from "../../state/multipart-upload-state.ts";

/** Rules for lists of parts, which come from the service and from stored states. */

export function normalizeMultipartPartNumberForLocal(value: unknown): number {
  if (Number.isInteger(value) && (value as number) >= 1 && (value as number) <= 10_000) return value as number;
  throw new Error("Desktop init multipart part number is invalid.");
}

/** Merges the lists into one entry for each part number, sorted by number. The last entry for a number counts. */
export function mergeCompletedMultipartParts(...lists: unknown[]): CompletedMultipartPart[] {
  const parts = new Map<number, CompletedMultipartPart>();
  for (const value of lists.flatMap((list) => (Array.isArray(list) ? list : []))) {
    const part = normalizeCompletedMultipartPart(value);
    parts.set(part.partNumber, part);
  }
  return [...parts.values()].sort((a, b) => a.partNumber - b.partNumber);
}

function normalizeCompletedMultipartPart(value: unknown): CompletedMultipartPart {
  const { etag, partNumber } = readRecord(value);
  const part = { partNumber: normalizeMultipartPartNumberForLocal(partNumber), etag: readText(etag) };
  if (!part.etag) throw new Error("Desktop init multipart part ETag is missing.");
  return part;
}

export function getMultipartPartByteLength({ endByteExclusive, startByte }: MultipartPartRange): number {
  return Math.max(0, endByteExclusive - startByte);
}

/** How many bytes of the plan are in storage. */
export function calculateCompletedMultipartBytes(
  completedParts: readonly CompletedMultipartPart[],
  plan: readonly MultipartPartRange[],
): number {
  const completed = new Set(completedParts.map(({ partNumber }) => partNumber));
  const lengths = plan.filter(({ partNumber }) => completed.has(partNumber)).map(getMultipartPartByteLength);
  return lengths.reduce((sum, length) => sum + length, 0);
}
