import { stat } from "node:fs/promises";

/** Asked before reading what a repository brings along: a named pipe never ends. */
export async function isFile(path: string): Promise<boolean> {
  const info = await stat(path).catch(() => null);
  return !!info?.isFile();
}
