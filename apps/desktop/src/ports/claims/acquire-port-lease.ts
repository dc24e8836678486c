import { mkdir } from "node:fs/promises";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { createPortLeaseFiles } from "./create-port-lease-files.ts";
import type { PortLeaseRecord } from "./port-lease-record.ts";
import {
  type PortLeasePlace,
  type PortLeaseSnapshot,
  readPortLeaseSnapshot,
  resolvePortLeasePaths,
} from "./read-port-lease-snapshot.ts";

const MAX_TRIES = 3;

export interface PortLeaseHandle {
  /** The record as last written. */
  readonly record: PortLeaseRecord;
  /**
   * Keeps the lease from becoming stale. Fails after the release, or while another holder has the lease because it had
   * become stale.
   */
  refresh(nextRecord?: PortLeaseRecord): Promise<void>;
  /** Frees the lease, unless another holder has taken it over. */
  release(): Promise<void>;
}

export type PortLeaseResult =
  | { kind: "acquired"; handle: PortLeaseHandle; snapshot: PortLeaseSnapshot }
  | { kind: "occupied"; snapshot: PortLeaseSnapshot };

/** Takes a local port's lease, which keeps Orvane's programs off each other's ports. Take it before the port itself. */
export async function acquirePortLease({
  record,
  staleAfterMs,
  ...place
}: PortLeasePlace & { record: PortLeaseRecord; staleAfterMs: number }): Promise<PortLeaseResult> {
  const paths = resolvePortLeasePaths(place.runtimeDir, place.localPort);
  const files = createPortLeaseFiles(paths, record.holderInstanceId);
  await mkdir(paths.leasesDir, { recursive: true, mode: 0o700 });
  for (let tries = 0; tries < MAX_TRIES; tries++) {
    const snapshot = await readSnapshot();
    if (snapshot.kind === "active") return { kind: "occupied", snapshot };
    if (snapshot.kind === "stale" && !(await files.inTurn(removeStale))) continue;
    if ((await files.createLock()) && (await files.writeRecord(record))) {
      return { kind: "acquired", handle: createHandle(files, record), snapshot };
    }
  }
  return { kind: "occupied", snapshot: await readSnapshot() };

  function readSnapshot(): Promise<PortLeaseSnapshot> {
    return readPortLeaseSnapshot({ ...place, staleAfterMs });
  }

  async function removeStale(): Promise<boolean> {
    const holder = await files.readHolder();
    // Another program may have taken over the lease since the last look.
    if ((await readSnapshot()).kind !== "stale") return false;
    await files.remove(holder);
    return true;
  }
}

function createHandle(files: ReturnType<typeof createPortLeaseFiles>, record: PortLeaseRecord): PortLeaseHandle {
  const turns = createTurns();
  const { holderInstanceId } = record;
  let isReleased = false;
  return {
    get record() {
      return record;
    },
    refresh: (nextRecord) =>
      turns.take(async () => {
        if (isReleased) throw new Error("Port lease has already been released.");
        record = { ...(nextRecord ?? record), createdAt: record.createdAt, updatedAt: new Date().toISOString() };
        if (await files.writeRecord(record)) return;
        // Takes the lease back if the process that took it over found the port in use, and gave up.
        if ((await files.createLock()) && (await files.writeRecord(record))) return;
        throw new Error("Port lease has been lost to another holder.");
      }),
    release: () =>
      turns.take(async () => {
        if (isReleased) return;
        isReleased = true;
        const isOurs = (await files.readHolder()) === holderInstanceId;
        if (isOurs) await files.inTurn(() => files.remove(holderInstanceId));
      }),
  };
}
