import { readFile } from "node:fs/promises";
import { dirname, extname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { transform } from "esbuild";

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".ts": "text/javascript; charset=utf-8",
};
const PAGE_FOLDER = join(import.meta.dirname, "../page");
/** The realtime client library, whose modules run in a browser as they are. */
const LIBRARY_FOLDER = dirname(dirname(fileURLToPath(import.meta.resolve("convex/browser"))));
const LIBRARY_PREFIX = "lib/convex/";

/** A file of the web application as the browser takes it, or null. Scripts lose their types on the way. */
export async function readPageFile(name: string): Promise<{ type: string; body: string } | null> {
  const type = TYPES[extname(name)];
  if (!type || !/^[\w-]+(\/[\w-]+)*\.\w+$/.test(name)) return null;
  const path = name.startsWith(LIBRARY_PREFIX)
    ? join(LIBRARY_FOLDER, name.slice(LIBRARY_PREFIX.length))
    : join(PAGE_FOLDER, name);
  const text = await readFile(path, "utf8").catch(() => null);
  if (text === null) return null;
  return { type, body: name.endsWith(".ts") ? (await transform(text, { loader: "ts" })).code : text };
}
