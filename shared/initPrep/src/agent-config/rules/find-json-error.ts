const SPACE = /[ \n\r\t]*/y;
const TOKEN =
  /([{}[\],:])|("[^"\\\n\r\t]*(?:\\(?:["\\/bfnrt]|u[\da-fA-F]{4})[^"\\\n\r\t]*)*")|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?|true|false|null/y;

const STRING = "s";
const OTHER_VALUE = "v";
const VALUE_STARTS = `{[${STRING}${OTHER_VALUE}`;

/** Where a text stops being JSON; null where only the engine knows. Its own messages tell that only beside the text. */
export function findJsonError(text: string): { line: number; column: number } | null {
  /** What ends each open list and record. */
  const ends: string[] = [];
  let allowed = VALUE_STARTS;
  let isKey = false;
  let position = 0;

  while (true) {
    position = match(SPACE, text, position)!.end;
    const token = match(TOKEN, text, position);
    if (!token && position === text.length && allowed === "") return null;
    if (!token || !allowed.includes(token.symbol)) return describePosition(text, position);
    position = token.end;

    const { symbol } = token;
    const inRecord = ends.at(-1) === "}";
    if (symbol === "{" || symbol === "[") {
      isKey = symbol === "{";
      ends.push(isKey ? "}" : "]");
      allowed = isKey ? `${STRING}}` : `${VALUE_STARTS}]`;
    } else if (symbol === ",") {
      isKey = inRecord;
      allowed = inRecord ? STRING : VALUE_STARTS;
    } else if (symbol === ":") {
      allowed = VALUE_STARTS;
    } else if (symbol === STRING && isKey) {
      isKey = false;
      allowed = ":";
    } else {
      if (symbol === "}" || symbol === "]") ends.pop();
      allowed = ends.length > 0 ? `,${ends.at(-1)}` : "";
    }
  }
}

function match(pattern: RegExp, text: string, position: number): { symbol: string; end: number } | null {
  pattern.lastIndex = position;
  const found = pattern.exec(text);
  return found && { symbol: found[1] ?? (found[2] ? STRING : OTHER_VALUE), end: pattern.lastIndex };
}

function describePosition(text: string, position: number): { line: number; column: number } {
  const lines = text.slice(0, position).split("\n");
  return { line: lines.length, column: lines.at(-1)!.length + 1 };
}
