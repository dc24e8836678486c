/** Adds new output to what was left of the earlier one: gives the lines that are complete now, and the rest. */
export function consumeJsonLines(buffer: string, chunk: string): { lines: string[]; remainder: string } {
  const pieces = (buffer + chunk).split("\n");
  const remainder = pieces.pop() ?? "";
  return { lines: pieces.map((piece) => piece.trim()).filter(Boolean), remainder };
}
