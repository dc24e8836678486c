import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";
import { type FileLock, lockFile } from "./lock-file.ts";

/**
 * Waits until no other run uses this Chromium profile: a second Chromium would hand its pages over to the first.
 * A second instance of the client never gets its turn: it finds the first one running, and quits while it waits here.
 */
export async function claimProfile(profileDir: string, onWait: () => void): Promise<FileLock> {
  let lock = lockFile(`${profileDir}.lock`);
  for (let tries = 1; !lock || (tries < 100 && isBrowserAlive(profileDir)); tries++) {
    if (tries === 20) onWait();
    await sleep(50);
    lock ??= lockFile(`${profileDir}.lock`);
  }
  return lock;
}

/**
 * Whether a killed run's Chromium still runs, as it does for a moment. The answer can be wrong: if the lock is stale,
 * another process may have the id by now.
 */
function isBrowserAlive(profileDir: string): boolean {
  try {
    // Chromium's own lock, a symlink to "host-pid".
    const pid = Number(readlinkSync(join(profileDir, "SingletonLock")).split("-").at(-1));
    return isProcessRunning(pid);
  } catch {
    return false;
  }
}
