import { type ParseError, parse } from "jsonc-parser";

/** Returns the first JSON error's position, or null. Messages of `JSON.parse` also quote the text, maybe a secret. */
export function findJsonError(text: string): { line: number; column: number } | null {
  const errors: ParseError[] = [];
  parse(text, errors, { disallowComments: true });
  if (!errors[0]) return null;
  const lines = text.slice(0, errors[0].offset).split("\n");
  return { line: lines.length, column: lines.at(-1)!.length + 1 };
}
