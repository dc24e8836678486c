import { readlinkSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";
import { type FileLock, lockFile } from "./lock-file.ts";

/**
 * Waits until no other run uses this Chromium profile: a second Chromium would hand its pages over to the first.
 * A second instance of the client ends long before its turn comes.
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

/** A killed run leaves its Chromium behind for a moment. The mark may also be stale and its id someone else's by now. */
function isBrowserAlive(profileDir: string): boolean {
  try {
    // Chromium's own mark, a link to "host-pid".
    const pid = Number(readlinkSync(join(profileDir, "SingletonLock")).split("-").at(-1));
    return isProcessRunning(pid);
  } catch {
    return false;
  }
}
