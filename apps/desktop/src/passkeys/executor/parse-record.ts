import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";

/** Parses a JSON object; null for anything else. */
export function parseRecord(json: string): Readonly<JsonRecord> | null {
  try {
    return asRecord(JSON.parse(json));
  } catch {
    return null;
  }
}
