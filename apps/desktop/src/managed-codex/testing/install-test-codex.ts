import { mkdirSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { setTimeout as sleep } from "node:timers/promises";
import { ensureManagedCodexLauncher } from "../ensure-managed-codex-launcher.ts";
import { type ManagedCodexPlace, resolveManagedCodexVersionDir } from "../managed-codex-paths.ts";

const home = join(import.meta.dirname, "../../../../../node_modules/.cache/codex");

/**
 * Gives the entry script of the real CLI. All test runs of this checkout share one installation: it takes 10 seconds,
 * the network and 440 MB.
 */
export async function installTestCodex(signal?: AbortSignal): Promise<string> {
  mkdirSync(home, { recursive: true });
  // Shared with the other test files' processes. The system releases the lock even if its holder is killed.
  const lock = new DatabaseSync(join(home, "lock"));
  try {
    while (!tryLock(lock)) await sleep(100, undefined, { signal });
    return await ensureManagedCodexLauncher({ homeDir: home, isPackaged: false, signal });
  } finally {
    lock.close();
  }
}

/** Links the shared installation into a client's folders, so that the client doesn't install the CLI itself. */
export async function shareTestCodex(place: ManagedCodexPlace): Promise<void> {
  await installTestCodex();
  const versionDir = resolveManagedCodexVersionDir(place);
  mkdirSync(dirname(versionDir), { recursive: true });
  symlinkSync(resolveManagedCodexVersionDir({ homeDir: home, isPackaged: false }), versionDir);
}

function tryLock(lock: DatabaseSync): boolean {
  try {
    lock.exec("BEGIN EXCLUSIVE");
    return true;
  } catch (error) {
    if (String(error).includes("locked")) return false;
    throw error;
  }
}
