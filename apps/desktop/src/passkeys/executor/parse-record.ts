import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";

/** The record that a text holds, or null. */
export function parseRecord(json: string): Readonly<JsonRecord> | null {
  try {
    return asRecord(JSON.parse(json));
  } catch {
    return null;
  }
}
