import { statSync } from "node:fs";

/** Call this before reading a file that a repository brings along: a named pipe never ends. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
