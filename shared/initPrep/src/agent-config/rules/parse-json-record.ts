import { isRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import { findJsonError } from "./find-json-error.ts";

/** A parsed settings file, or why it can't be parsed. Warnings give positions, never the text, which may be secret. */
export interface ParsedConfig {
  data: JsonRecord | null;
  parseWarnings: string[];
}

/** `value` is null if the file doesn't exist. */
export function parseJsonRecordBestEffort(value: string | Uint8Array | null, sourcePath: string): ParsedConfig {
  if (value === null) return { data: null, parseWarnings: [] };
  try {
    return { data: parseJsonRecordStrict(value, sourcePath), parseWarnings: [] };
  } catch (error) {
    return { data: null, parseWarnings: [`${sourcePath}: ${(error as Error).message}`] };
  }
}

export function parseJsonRecordStrict(value: string | Uint8Array, sourcePath: string): JsonRecord {
  const text = (typeof value === "string" ? value : Buffer.from(value).toString("utf8")).replace(/^\uFEFF/, "");
  const parsed = parseJson(text);
  if (!isRecord(parsed)) throw new Error(`Expected JSON object in ${sourcePath}.`);
  return parsed;
}

export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // Reports only the place: the parser's own message quotes the text, which may be secret.
    throw new Error(`Invalid JSON${describePlace(findJsonError(text))}.`);
  }
}

export function describePlace(place: { line: number; column: number } | null): string {
  return place ? ` at line ${place.line}, column ${place.column}` : "";
}
