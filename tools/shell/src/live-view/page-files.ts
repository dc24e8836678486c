import { readFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { stripTypes } from "../../../strip-types.ts";

const TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".svg": "image/svg+xml",
  ".ts": "text/javascript; charset=utf-8",
};

/** Reads a file of the live page, with TypeScript turned into JavaScript. Null if there is no such file. */
export async function readPageFile(name: string): Promise<{ type: string; body: string } | null> {
  const file = name || "index.html";
  const type = TYPES[extname(file)];
  if (!type || !/^[\w-]+\.\w+$/.test(file)) return null;
  const text = await readFile(join(import.meta.dirname, "page", file), "utf8").catch(() => null);
  return text === null ? null : { type, body: file.endsWith(".ts") ? stripTypes(text) : text };
}
