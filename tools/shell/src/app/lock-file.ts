import { mkdirSync } from "node:fs";
import { dirname } from "node:path";
import { DatabaseSync } from "node:sqlite";

export interface FileLock {
  release(): void;
}

/**
 * Takes a lock that at most one process holds; null when another has it. It locks an SQLite database: Node has no other
 * lock that can be taken synchronously and that the system frees when its owner dies, however that happens.
 */
export function lockFile(path: string): FileLock | null {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const database = new DatabaseSync(path, { timeout: 0 });
  try {
    // A journal file would need disk space, and without the lock the client can't start.
    database.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
  } catch (error) {
    database.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return null;
    throw error;
  }
  held.add(database);
  return {
    release() {
      if (held.delete(database)) database.close();
    },
  };
}

const SQLITE_BUSY = 5;

// Keeps the databases from being garbage-collected, which would release their locks.
const held = new Set<DatabaseSync>();
