import { parseFrame } from "@orvane/forgebay-core/machine-protocols/tcp-data-frames";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { asRecord, isFilledText, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { RawData } from "ws";
import { isMostlyText } from "./is-mostly-text.ts";

export type DaemonFrame = Readonly<JsonRecord>;

/** Null for anything but a JSON object that a daemon could mean. */
export function parseDaemonFrame(data: RawData): DaemonFrame | null {
  try {
    const frame = Buffer.isBuffer(data) ? data : Buffer.from(String(data));
    return isMostlyText(frame) ? asRecord(parseFrame(frame)) : null;
  } catch {
    return null;
  }
}

/** The daemon's reason, for people. */
export function readDaemonErrorText(frame: DaemonFrame, fallback = "Daemon control request failed."): string {
  const texts = [asRecord(frame.error)?.message, frame.message];
  const text = texts.find(isFilledText);
  return text === undefined ? fallback : quoteAnswer(text);
}
