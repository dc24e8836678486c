import { StringDecoder } from "node:string_decoder";

/** In characters. Only what commands print makes longer lines, and nobody waits for that. */
const LONGEST_LINE = 256 * 1024;
/** Reasons stand at the end. */
const KEPT_END = 32 * 1024;

export interface OutputReader {
  read(chunk: Buffer): void;
  /** Takes what is left as a line of its own. */
  finish(): void;
  /** The end of everything that came. */
  readEnd(): string;
}

/** Hands over the lines of an output that comes in pieces of any kind, and stays small however much comes. */
export function createOutputReader(onLine: (line: string) => void): OutputReader {
  const decoder = new StringDecoder("utf8");
  let end = "";
  let line = "";
  let isTooLong = false;
  return {
    read: (chunk) => take(decoder.write(chunk)),
    finish() {
      take(decoder.end());
      if (line) endLine();
    },
    readEnd: () => end,
  };

  function take(text: string): void {
    end = (end + text).slice(-KEPT_END);
    const [first = "", ...others] = text.split("\n");
    extendLine(first);
    for (const next of others) {
      endLine();
      extendLine(next);
    }
  }

  function extendLine(text: string): void {
    if (isTooLong) return;
    line += text;
    isTooLong = line.length > LONGEST_LINE;
  }

  function endLine(): void {
    if (!isTooLong) onLine(line);
    line = "";
    isTooLong = false;
  }
}
