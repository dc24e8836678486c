import { type ParseError, parse } from "jsonc-parser";

/** Where a text stops being JSON; null where only the engine knows. Its own messages tell that only beside the text. */
export function findJsonError(text: string): { line: number; column: number } | null {
  const errors: ParseError[] = [];
  parse(text, errors, { disallowComments: true });
  if (!errors[0]) return null;
  const lines = text.slice(0, errors[0].offset).split("\n");
  return { line: lines.length, column: lines.at(-1)!.length + 1 };
}
