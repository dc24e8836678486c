import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";

const READERS = ["access", "copyFile", "lstat", "open", "readFile", "readdir", "realpath", "stat"] as const;

/**
 * Makes reading *.asar files fail unless `process.noAsar` is set: without that, Electron expects archives of its own
 * format.
 */
export function refuseArchives(): void {
  const [later, atOnce] = [fs.promises, fs] as unknown as Record<string, (...args: unknown[]) => unknown>[];
  for (const name of READERS) {
    const [read, readAtOnce] = [later![name]!, atOnce![`${name}Sync`]!];
    later![name] = async (...args) => {
      refuseArchive(args[0]);
      return read(...args);
    };
    // Keeps the function's own properties, such as `realpathSync.native`.
    atOnce![`${name}Sync`] = Object.assign((...args: unknown[]) => {
      refuseArchive(args[0]);
      return readAtOnce(...args);
    }, readAtOnce);
  }
  syncBuiltinESMExports();
}

function refuseArchive(path: unknown): void {
  if (process.noAsar || !/\.asar(\/|$)/.test(String(path))) return;
  throw new Error(`Invalid package ${path}`);
}
