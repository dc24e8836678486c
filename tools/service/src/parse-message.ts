import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { RawData } from "ws";

/** The JSON object that a WebSocket message holds, or null. */
export function parseMessage(data: RawData): Readonly<JsonRecord> | null {
  try {
    return asRecord(JSON.parse(String(data)));
  } catch {
    return null;
  }
}
