import { randomUUID } from "node:crypto";
import { readdir, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { takeTurnAt } from "@orvane/forgebay-core/git-access/take-turn-at";
import { ensurePrivateFolder, PRIVATE_FILE } from "@orvane/forgebay-core/private-file";

export const CODEX_AUTH_FILE = "auth.json";

/** A new `CODEX_HOME` beside the account's own, which it replaces as a whole or not at all. */
export interface FreshManagedCodexAuthHome {
  authHomeDir: string;
  commit(): Promise<void>;
  /** Removes the new home, unless it has been committed. */
  rollback(): Promise<void>;
}

/** The name endings of new homes that are neither committed nor rolled back yet. */
const unsettled = new Set<string>();

export async function prepareFreshManagedCodexAuthHome(canonicalDir: string): Promise<FreshManagedCodexAuthHome> {
  const parent = dirname(canonicalDir);
  const suffix = `${Date.now()}-${randomUUID().slice(0, 8)}`;
  unsettled.add(suffix);
  await removeAbandonedHomes(canonicalDir).catch(() => {});
  await ensurePrivateFolder(parent);
  const authHomeDir = await ensurePrivateFolder(join(parent, `.auth-tmp-${suffix}`));
  const backupDir = join(parent, `.auth-backup-${suffix}`);
  let isSettled = false;

  return { authHomeDir, commit: () => takeTurnAt(canonicalDir, commit), rollback };

  async function commit(): Promise<void> {
    if (isSettled) return;
    const hasBackup = await moveIfPresent(canonicalDir, backupDir);
    try {
      await rename(authHomeDir, canonicalDir);
    } catch (error) {
      await remove(canonicalDir).catch(() => {});
      if (hasBackup) await rename(backupDir, canonicalDir);
      throw error;
    }
    isSettled = true;
    await remove(backupDir);
    unsettled.delete(suffix);
  }

  async function rollback(): Promise<void> {
    if (isSettled) return;
    isSettled = true;
    await remove(authHomeDir).catch(() => {});
    unsettled.delete(suffix);
  }
}

/** Replaces everything in the account's `CODEX_HOME` with this sign-in. */
export async function commitManagedCodexAuthJson(canonicalDir: string, authJson: string): Promise<void> {
  const home = await prepareFreshManagedCodexAuthHome(canonicalDir);
  try {
    await writeFile(join(home.authHomeDir, CODEX_AUTH_FILE), authJson, { flag: "wx", mode: PRIVATE_FILE.mode });
    await home.commit();
  } catch (error) {
    await home.rollback();
    throw error;
  }
}

export function removeManagedCodexAuthHome(canonicalDir: string): Promise<void> {
  return takeTurnAt(canonicalDir, async () => {
    await remove(canonicalDir);
    await removeAbandonedHomes(canonicalDir);
  });
}

/** Removes credentials that a client left beside the account's own when it was killed during a sign-in. */
async function removeAbandonedHomes(canonicalDir: string): Promise<void> {
  const parent = dirname(canonicalDir);
  const names = await readdir(parent).catch(() => []);
  const abandoned = names.filter((name) => {
    const suffix = /^\.auth-(?:tmp|backup)-(.+)$/.exec(name)?.[1];
    return suffix && !unsettled.has(suffix);
  });
  await Promise.all(abandoned.map((name) => remove(join(parent, name))));
}

async function moveIfPresent(from: string, to: string): Promise<boolean> {
  try {
    await rename(from, to);
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}

function remove(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3 });
}
