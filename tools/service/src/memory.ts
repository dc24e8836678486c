import { randomBytes } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** What a service leaves to the next one, so that people stay signed in. */
export interface Memory {
  /** Signs access tokens. */
  tokenKey: string;
  /** The subject of each refresh token. */
  sessions: Record<string, string>;
}

export function readMemory(file: string | undefined): Memory {
  try {
    if (file) return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    // The first service, or one whose predecessor was killed as it wrote.
  }
  return { tokenKey: randomBytes(32).toString("hex"), sessions: {} };
}

export function writeMemory(file: string, memory: Memory): void {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(memory), { mode: 0o600 });
}
