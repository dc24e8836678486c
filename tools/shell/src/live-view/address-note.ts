import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Keeps the live page's address in the client's data folder until the process ends. Only this user can read it. */
export function noteAddress(dataDir: string, address: string): void {
  const path = pathIn(dataDir);
  // Writing to an existing file would keep its permissions, which may let others read it.
  rmSync(path, { force: true });
  writeFileSync(path, address, { mode: 0o600 });
  process.once("exit", () => rmSync(path, { force: true }));
}

/** The address of the run that uses this data folder, if it has one. */
export function findAddress(dataDir: string): string | null {
  try {
    return readFileSync(pathIn(dataDir), "utf8");
  } catch {
    return null;
  }
}

function pathIn(dataDir: string): string {
  return join(dataDir, "live-view-address");
}
