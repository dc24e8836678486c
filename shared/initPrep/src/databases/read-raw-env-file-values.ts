import { readFile, stat } from "node:fs/promises";
import { EDITABLE_SETUP_FILE_MAX_BYTES } from "../plan/editable-setup-files.ts";

/** The variables of an env file, with escapes and "$" as written. A map, since any name may occur, even "__proto__". */
export async function readRawEnvFileValues(
  path: string,
  { dropsComments = false }: { dropsComments?: boolean } = {},
): Promise<Map<string, string>> {
  const info = await stat(path);
  // Reading a named pipe would never end.
  if (!info.isFile()) throw new Error(`The env file is no regular file: ${path}`);
  if (info.size > EDITABLE_SETUP_FILE_MAX_BYTES) throw new Error(`The env file is too large: ${path}`);
  const lines = (await readFile(path, "utf8")).split(/\r?\n/);
  return new Map(lines.flatMap((line) => readLine(line, dropsComments)));
}

function readLine(line: string, dropsComments: boolean): [name: string, value: string][] {
  const text = line.trim();
  const assignment = text.startsWith("export ") ? text.slice("export ".length) : text;
  const end = assignment.indexOf("=");
  const name = assignment.slice(0, Math.max(0, end)).trim();
  const value = assignment.slice(end + 1);
  return /^[a-z_]\w*$/i.test(name) ? [[name, stripEnvValueQuotes(dropsComments ? dropComment(value) : value)]] : [];
}

/** A comment begins with a blank and "#", outside of quotes. */
function dropComment(value: string): string {
  return /^(?:"[^"]*"|'[^']*'|(?!\s#).)*/s.exec(value)![0];
}

export function stripEnvValueQuotes(text: string): string {
  const value = text.trim();
  const quote = ["'", '"'].find((each) => value.startsWith(each) && value.endsWith(each));
  return quote ? value.slice(1, -1) : value;
}
