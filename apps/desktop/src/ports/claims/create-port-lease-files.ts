import { randomUUID } from "node:crypto";
import { chmod, rename, rm, writeFile } from "node:fs/promises";
import { inFileTurn } from "@orvane/forgebay-core/in-file-turn";
import { readFileIfPresent } from "@orvane/forgebay-core/private-file";
import type { PortLeaseRecord } from "./port-lease-record.ts";
import type { resolvePortLeasePaths } from "./read-port-lease-snapshot.ts";

const PRIVATE_NEW = { flag: "wx", mode: 0o600 };

/**
 * The two files of a port's lease, as one holder changes them. A lease changes hands when its holder sleeps for too long,
 * at any moment, so every step makes sure whose it is.
 */
export function createPortLeaseFiles(
  { lockPath, metadataPath }: ReturnType<typeof resolvePortLeasePaths>,
  ownHolder: string,
) {
  const inTurn = <Result>(step: () => Promise<Result>) => inFileTurn(`${lockPath}.turn`, step);
  return { createLock, inTurn, readHolder, remove, writeRecord };

  async function readHolder(): Promise<string | null> {
    return (await readFileIfPresent(lockPath))?.toString() ?? null;
  }

  /** False when another holder was faster. */
  async function createLock(): Promise<boolean> {
    return unless("EEXIST", writeFile(lockPath, ownHolder, PRIVATE_NEW));
  }

  /** False, and nothing written, when the lease isn't this holder's any more. */
  async function writeRecord(record: PortLeaseRecord): Promise<boolean> {
    const temporary = `${metadataPath}.tmp-${randomUUID()}`;
    try {
      await writeFile(temporary, JSON.stringify(record, null, 2), PRIVATE_NEW);
      if ((await readHolder()) !== ownHolder) return false;
      await rename(temporary, metadataPath);
    } finally {
      await rm(temporary, { force: true }).catch(() => {});
    }
    await chmod(metadataPath, 0o600).catch(() => {});
    return true;
  }

  /** Removes the lease if it is that holder's. Takes several steps, so only `inTurn`. */
  async function remove(holder: string | null): Promise<void> {
    if ((await readHolder()) !== holder) return;
    await rm(metadataPath, { force: true });
    // Programs that know of no turns may have taken the port just now.
    if ((await readHolder()) === holder) await rm(lockPath, { force: true });
  }
}

/** False when the change fails for this reason. */
async function unless(code: string, change: Promise<void>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === code) return false;
    throw error;
  }
}
