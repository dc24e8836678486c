import type { RawData } from "ws";

/** The JSON object that a WebSocket message holds, or null. */
export function parseMessage(data: RawData): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(String(data));
    return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : null;
  } catch {
    return null;
  }
}
