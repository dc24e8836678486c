import { randomUUID } from "node:crypto";
import { chmod, rename, rm, writeFile } from "node:fs/promises";
import { inFileTurn } from "@orvane/forgebay-core/in-file-turn";
import { readFileIfPresent } from "@orvane/forgebay-core/private-file";
import type { PortLeaseRecord } from "./port-lease-record.ts";
import type { resolvePortLeasePaths } from "./read-port-lease-snapshot.ts";

const PRIVATE_NEW = { flag: "wx", mode: 0o600 };

/**
 * Reads and changes the two files of a port's lease for one holder. When a holder sleeps for too long, another program
 * may take over at any moment, so each step checks who has the lease.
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

  /** Creates the lock file. Returns false if another holder was faster. */
  async function createLock(): Promise<boolean> {
    return unless("EEXIST", writeFile(lockPath, ownHolder, PRIVATE_NEW));
  }

  /** Writes the record. Returns false, and writes nothing, if the lease no longer belongs to this holder. */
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

  /** Removes the lease if `holder` has it. Takes several steps, so call it only within `inTurn`. */
  async function remove(holder: string | null): Promise<void> {
    if ((await readHolder()) !== holder) return;
    await rm(metadataPath, { force: true });
    // Looks again: a program that doesn't use the turn file may have taken the lease just now.
    if ((await readHolder()) === holder) await rm(lockPath, { force: true });
  }
}

/** Waits for the change. Returns false if it fails with this error code. */
async function unless(code: string, change: Promise<void>): Promise<boolean> {
  try {
    await change;
    return true;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === code) return false;
    throw error;
  }
}
