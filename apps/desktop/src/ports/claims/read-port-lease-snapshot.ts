import { stat } from "node:fs/promises";
import { join } from "node:path";
import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";
import { requireOwnFolder } from "@orvane/forgebay-core/own-folder";
import { readFileIfPresent } from "@orvane/forgebay-core/private-file";
import { type PortLeaseRecord, parsePortLeaseRecord } from "./port-lease-record.ts";

export interface PortLeaseSnapshot {
  /** "stale" when its holder has ended or not renewed it for too long: any program may take it over. */
  kind: "missing" | "stale" | "active";
  record: PortLeaseRecord | null;
}

export interface PortLeasePlace {
  localPort: number;
  /** The folder of `forgebayd.sock`, which Orvane's programs share. */
  runtimeDir: string;
}

export async function readPortLeaseSnapshot({
  nowMs = Date.now(),
  staleAfterMs,
  ...place
}: PortLeasePlace & { nowMs?: number; staleAfterMs: number }): Promise<PortLeaseSnapshot> {
  const { lockPath, metadataPath } = resolvePortLeasePaths(place.runtimeDir, place.localPort);
  // Refuses another user's leases: they could present that user's server as the machine's.
  if ((await readModificationTime(place.runtimeDir)) !== null) await requireOwnFolder(place.runtimeDir);
  const [lockedMs, text] = await Promise.all([readModificationTime(lockPath), readFileIfPresent(metadataPath)]);
  if (lockedMs === null && text === null) return { kind: "missing", record: null };
  const record = text === null ? null : parsePortLeaseRecord(text.toString());
  const updatedMs = record ? Date.parse(record.updatedAt) : Number.NaN;
  const ageMs = nowMs - (Number.isNaN(updatedMs) ? (lockedMs ?? Number.NEGATIVE_INFINITY) : updatedMs);
  // Age alone isn't enough: for seconds, a restarted client would report that its killed predecessor still forwards the
  // port.
  const isLeft = record !== null && !isProcessRunning(record.pid);
  return { kind: ageMs > staleAfterMs || isLeft ? "stale" : "active", record };
}

export function resolvePortLeasePaths(runtimeDir: string, localPort: number) {
  const leasesDir = join(runtimeDir, "port-leases");
  return {
    leasesDir,
    /** The program that creates this file has the lease. The file contains that program's `holderInstanceId`. */
    lockPath: join(leasesDir, `${localPort}.lock`),
    /** The lease's record: who holds it, and since when. */
    metadataPath: join(leasesDir, `${localPort}.json`),
  };
}

async function readModificationTime(path: string): Promise<number | null> {
  try {
    return (await stat(path)).mtimeMs;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw error;
  }
}
