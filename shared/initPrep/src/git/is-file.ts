import { statSync } from "node:fs";

/** Asked before reading what a repository brings along: a named pipe never ends. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
