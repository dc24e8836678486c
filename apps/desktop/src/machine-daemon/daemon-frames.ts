import { parseFrame } from "@orvane/forgebay-core/machine-protocols/tcp-data-frames";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { asRecord, isFilledText, type JsonRecord } from "@orvane/forgebay-core/read-value";
import type { RawData } from "ws";
import { isMostlyText } from "./is-mostly-text.ts";

export type DaemonFrame = Readonly<JsonRecord>;

/** Parses a frame; null if it isn't a JSON object, or would take minutes to parse. */
export function parseDaemonFrame(data: RawData): DaemonFrame | null {
  try {
    const frame = Buffer.isBuffer(data) ? data : Buffer.from(String(data));
    return isMostlyText(frame) ? asRecord(parseFrame(frame)) : null;
  } catch {
    return null;
  }
}

/** The daemon's error message, in a form that people can read; `fallback` if there is none. */
export function readDaemonErrorText(frame: DaemonFrame, fallback = "Daemon control request failed."): string {
  const texts = [asRecord(frame.error)?.message, frame.message];
  const text = texts.find(isFilledText);
  return text === undefined ? fallback : quoteAnswer(text);
}
