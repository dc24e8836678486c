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
  /** As last written. */
  readonly record: PortLeaseRecord;
  /** Keeps the lease from getting stale. Fails when it was released, or while a holder that found it stale has it. */
  refresh(nextRecord?: PortLeaseRecord): Promise<void>;
  /** Gives the port to whoever wants it next. A lease that was lost stays with its new holder. */
  release(): Promise<void>;
}

export type PortLeaseResult =
  | { kind: "acquired"; handle: PortLeaseHandle; snapshot: PortLeaseSnapshot }
  | { kind: "occupied"; snapshot: PortLeaseSnapshot };

/** Keeps the family's other programs off a local port, and this one off theirs. Take it before the port itself. */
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
    // Another program may have taken it over since the last look.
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
        // Whoever took it over found the port itself in use, and left again.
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
