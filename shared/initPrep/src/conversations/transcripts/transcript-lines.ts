import type { Transcript } from "./with-transcript.ts";

export const FIRST_LINE_MAX_BYTES = 262_144;
const FIRST_LOOK_BYTES = 16_384;
const LF = 0x0a;

/** The lines of a part of a transcript, without their LF. */
export function* splitLines(part: Buffer): Generator<Buffer> {
  let start = 0;
  for (let end = part.indexOf(LF); end !== -1; end = part.indexOf(LF, start)) {
    yield part.subarray(start, end);
    start = end + 1;
  }
  yield part.subarray(start);
}

/** Null for what isn't JSON, such as the half lines at the ends of a part. */
export function parseJsonLine(line: Buffer): unknown {
  try {
    return JSON.parse(line.toString().trim());
  } catch {
    return null;
  }
}

/** `line` is null for an empty file. `truncated` means that the line's end wasn't reached. */
export async function readFirstLine(transcript: Transcript): Promise<{ line: string | null; truncated: boolean }> {
  for await (const { bytes, end } of readLines(transcript, FIRST_LINE_MAX_BYTES)) {
    const line = bytes.toString();
    return { line: end === "line" ? line.replace(/\r$/, "") : line, truncated: end === "limit" };
  }
  return { line: null, truncated: false };
}

/** Yields the records of all lines that end within the limits. Reads on only when its caller asks for more. */
export async function* readCompleteJsonRecordsHead(
  transcript: Transcript,
  { maxBytes, maxLines }: { maxBytes: number; maxLines: number },
): AsyncGenerator<unknown> {
  let lineCount = 0;
  for await (const { bytes, end } of readLines(transcript, maxBytes)) {
    const record = end === "limit" ? null : parseJsonLine(bytes);
    if (record) yield record;
    lineCount += 1;
    if (lineCount === maxLines) return;
  }
}

interface Line {
  bytes: Buffer;
  /** What ended the line: its LF, the end of the file, or the limit of bytes to read. */
  end: "line" | "file" | "limit";
}

async function* readLines(transcript: Transcript, maxBytes: number): AsyncGenerator<Line> {
  let start = 0;
  let searchedBytes = 0;
  for (let wantedBytes = FIRST_LOOK_BYTES; ; wantedBytes *= 2) {
    const limit = Math.min(wantedBytes, maxBytes);
    const head = await transcript.readHead(limit);
    for (let end = head.indexOf(LF, searchedBytes); end !== -1; end = head.indexOf(LF, start)) {
      yield { bytes: head.subarray(start, end), end: "line" };
      start = end + 1;
    }
    searchedBytes = head.length;
    if (head.length === limit && limit < maxBytes) continue;
    if (start < head.length) yield { bytes: head.subarray(start), end: head.length < limit ? "file" : "limit" };
    return;
  }
}
