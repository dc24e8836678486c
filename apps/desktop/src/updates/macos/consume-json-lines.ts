/** Appends a chunk of output to an unfinished line. Returns the lines that are now complete, and the rest. */
export function consumeJsonLines(buffer: string, chunk: string): { lines: string[]; remainder: string } {
  const pieces = (buffer + chunk).split("\n");
  const remainder = pieces.pop() ?? "";
  return { lines: pieces.map((piece) => piece.trim()).filter(Boolean), remainder };
}
