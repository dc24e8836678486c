import { parseFrame } from "@orvane/forgebay-core/machine-protocols/tcp-data-frames";
import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { RawData } from "ws";

/** The JSON object that a WebSocket message holds, or null. */
export function parseMessage(data: RawData): Readonly<JsonRecord> | null {
  try {
    return asRecord(parseFrame(Buffer.isBuffer(data) ? data : Buffer.from(String(data))));
  } catch {
    return null;
  }
}
