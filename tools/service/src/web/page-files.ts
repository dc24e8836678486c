import { readFile } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { stripTypes } from "../../../strip-types.ts";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".ts": "text/javascript; charset=utf-8",
};

const PAGE_FOLDER = join(import.meta.dirname, "../page");
/** Libraries whose modules run in a browser as they are, by the folder from which the page loads them. */
const LIBRARIES = Object.entries({
  "lib/convex/": "convex/browser",
  "lib/terminal/": "@xterm/xterm",
  "lib/terminal-fit/": "@xterm/addon-fit",
}).map(([prefix, module]) => ({ prefix, folder: dirname(dirname(fileURLToPath(import.meta.resolve(module)))) }));

/** A file of the web application, or of another page, as the browser takes it. Scripts lose their types on the way. */
export async function readPageFile(name: string, folder = PAGE_FOLDER): Promise<{ type: string; body: string } | null> {
  const type = TYPES[extname(name)];
  if (!type || !/^[\w-]+(\/[\w-]+)*\.\w+$/.test(name)) return null;
  const library = LIBRARIES.find(({ prefix }) => name.startsWith(prefix));
  const path = library ? join(library.folder, name.slice(library.prefix.length)) : join(folder, name);
  const text = await readFile(path, "utf8").catch(() => null);
  if (text === null) return null;
  return { type, body: name.endsWith(".ts") ? stripTypes(text) : text };
}
