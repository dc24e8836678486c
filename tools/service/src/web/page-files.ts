import { readFile } from "node:fs/promises";
import { stripTypeScriptTypes } from "node:module";
import { extname, join } from "node:path";

const PAGE_FOLDER = join(import.meta.dirname, "../page");
const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
  ".ts": "text/javascript; charset=utf-8",
};

/** A file of the page folder as the browser takes it, or null. Scripts lose their types on the way. */
export async function readPageFile(name: string): Promise<{ type: string; body: string } | null> {
  const type = TYPES[extname(name)];
  if (!type || !/^[\w-]+(\/[\w-]+)*\.\w+$/.test(name) || name.endsWith(".test.ts")) return null;
  const text = await readFile(join(PAGE_FOLDER, name), "utf8").catch(() => null);
  if (text === null) return null;
  return { type, body: name.endsWith(".ts") ? stripTypeScriptTypes(text) : text };
}
