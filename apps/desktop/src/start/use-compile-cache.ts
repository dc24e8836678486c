import { existsSync, mkdirSync, readdirSync, rmSync } from "node:fs";
import { enableCompileCache, flushCompileCache } from "node:module";
import { findOwnAppImage } from "../foundation/find-own-app-image.ts";

/** With more entries, the cache is emptied. Every version of the client and of Electron adds one or two. */
const MAX_ENTRIES = 10;
const SAVE_AFTER_MS = 10_000;

/** Keeps the compiled program in a folder of the user's, so that later starts needn't compile it again. */
export function useCompileCache(folder: string): void {
  // An AppImage runs from another place each time and would never find its cache again.
  if (findOwnAppImage()) return;
  try {
    const entries = existsSync(folder) ? readdirSync(folder, { recursive: true }) : [];
    if (entries.length > MAX_ENTRIES) rmSync(folder, { recursive: true });
    mkdirSync(folder, { recursive: true, mode: 0o700 });
  } catch {
    // Without the cache, a start only takes longer.
    return;
  }
  enableCompileCache(folder);
  // By then, the cache holds what a start needs. At the end of the run, V8 has dropped much of that again.
  setTimeout(flushCompileCache, SAVE_AFTER_MS).unref();
}
