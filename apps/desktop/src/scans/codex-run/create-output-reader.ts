import { StringDecoder } from "node:string_decoder";

/** Longer lines, in characters, are skipped: they hold output of the agent's commands, which nothing here needs. */
const LONGEST_LINE = 256 * 1024;
/** How much of the output's end is kept. It has the reason for a failure. */
const KEPT_END = 32 * 1024;

export interface OutputReader {
  read(chunk: Buffer): void;
  /** Treats the rest of the output as a line. */
  finish(): void;
  /** Returns the end of the output so far. */
  readEnd(): string;
}

/** Splits an output that arrives in chunks into lines. Uses little memory, however long the output gets. */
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
