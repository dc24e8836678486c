/*
 * Tests port leases on real files, in a new temporary folder for each test, and once against a
 * second Node process, so that locking and takeover run as they do between programs. Tests that
 * need to seize a lease go through `take`, which treats what it finds as stale; those that must
 * respect a holder call `acquire` with a limit of an hour. The helpers `at` and `read` look
 * straight at the lock and record files, because these are what other programs see.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { acquirePortLease } from "./acquire-port-lease.ts";
import { createPortLeaseRecord } from "./port-lease-record.ts";
import { readPortLeaseSnapshot } from "./read-port-lease-snapshot.ts";

const HOUR_MS = 3_600_000;
/** Makes every lease stale. */
const AT_ONCE = -1;
const localPort = 3000;
const program = join(import.meta.dirname, "acquire-port-lease.ts");

let runtimeDir: string;
beforeEach(() => {
  runtimeDir = mkdtempSync(join(tmpdir(), "leases-"));
});
afterEach(() => rmSync(runtimeDir, { recursive: true, force: true }));

test("a lease is two private files, in a format that other programs read, until it is released", async () => {
  const record = createRecord("desktop-1f");
  const { handle } = await take(record);
  expect(read("3000.lock")).toBe("desktop-1f");
  // Compares the text itself, so the order of the keys and the indentation count too. The spaces
  // that `createRecord` puts around the alias and the instance id must be gone, also from
  // `targetKey`.
  expect(read("3000.json")).toBe(`{
  "holder": "desktop",
  "holderInstanceId": "desktop-1f",
  "pid": ${process.pid},
  "localPort": 3000,
  "remotePort": 8080,
  "alias": "box",
  "instanceId": "i-1",
  "computeProvider": "e2b",
  "ownerKey": "desktop:selected",
  "targetKey": "e2b:i-1:8080",
  "createdAt": "${record.createdAt}",
  "updatedAt": "${record.createdAt}"
}`);
  // The mask drops the bits for the file type: a regular file's mode 0o100600 becomes 0o600.
  for (const name of ["3000.lock", "3000.json"]) expect(statSync(at(name)).mode & 0o777).toBe(0o600);
  expect(statSync(at("")).mode & 0o777).toBe(0o700);

  const createdAt = "2001-01-01T00:00:00.000Z";
  // Both times from the caller must be ignored: a refresh keeps the lease's first `createdAt` and
  // sets `updatedAt` to the present.
  await handle.refresh({ ...record, alias: "renamed", createdAt, updatedAt: createdAt });
  expect(JSON.parse(read("3000.json"))).toMatchObject({ alias: "renamed", createdAt: record.createdAt });
  // ISO times in UTC with the same number of digits sort as text in the order of time. The
  // caller's 2001 would fail here.
  expect(handle.record.updatedAt >= record.createdAt).toBe(true);

  // The pending refresh must not restore the record.
  const refreshed = handle.refresh();
  // The second release finds the lease already released and does nothing, so overlapping calls are
  // allowed.
  await Promise.all([handle.release(), handle.release()]);
  await refreshed;
  expect(readdirSync(at(""))).toEqual([]);
  await expect(handle.refresh()).rejects.toThrow("Port lease has already been released.");
});

const nowMs = Date.parse("2026-05-01T12:00:00.000Z");
/**
 * Exactly 10,000 ms before `nowMs`, which the limit of 10,000 ms still allows; `old` is 10,001 ms
 * before it, and so stale.
 */
const fresh = { ...createRecord("other"), updatedAt: "2026-05-01T11:59:50.000Z" };
const old = { ...fresh, updatedAt: "2026-05-01T11:59:49.999Z" };
// The columns are the lock's age in seconds (null for no lock), the record's content (null for no
// file), the expected state, and whether the snapshot includes the record. A usable time in the
// record outweighs the lock's age: `old` is stale beside a new lock. Without such a time, or
// without a valid record, the lock's age decides: 0 seconds is active and 11 is stale. The process
// id 2 ** 31 - 1 is higher than the system hands out, so no such program runs.
test.each([
  ["nothing", null, null, "missing", false],
  ["a record as old as allowed, and no lock", null, fresh, "active", true],
  ["a record that is too old, with a new lock", 0, old, "stale", true],
  ["a new record of a program that has ended", 0, { ...fresh, pid: 2 ** 31 - 1 }, "stale", true],
  ["a record from the future", 60, { ...fresh, updatedAt: "2030-01-01T00:00:00.000Z" }, "active", true],
  ["a lock whose record is not written yet", 0, null, "active", false],
  ["a lock whose record was never written", 11, null, "stale", false],
  ["a record without a time, with a new lock", 0, { ...fresh, updatedAt: "soon" }, "active", true],
  ["a record without a time, and no lock", null, { ...fresh, updatedAt: "soon" }, "stale", true],
  ["a record of an unknown program", 0, { ...old, holder: "other" }, "active", false],
  ["a damaged record", 11, [fresh], "stale", false],
])("reads the lease's state from %s", async (_name, lockAgeSeconds, record, kind, hasRecord) => {
  mkdirSync(at(""));
  if (lockAgeSeconds !== null) {
    writeFileSync(at("3000.lock"), "other");
    const lockedSeconds = nowMs / 1000 - lockAgeSeconds;
    // `utimesSync` takes seconds, not milliseconds. The lock's age has to be set through the
    // file's own time, since the lock holds no time.
    utimesSync(at("3000.lock"), lockedSeconds, lockedSeconds);
  }
  // The extra property must not reach the snapshot, or the comparison below would fail. The array
  // is written as it is, because it stands for content that isn't a record at all.
  if (record) writeFileSync(at("3000.json"), JSON.stringify(Array.isArray(record) ? record : { ...record, more: 1 }));
  const snapshot = await readPortLeaseSnapshot({ localPort, runtimeDir, nowMs, staleAfterMs: 10_000 });
  expect(snapshot).toEqual({ kind, record: hasRecord ? record : null });
});

test("another program's lease is respected while it runs, and taken over after it was killed", async ({ signal }) => {
  // `using` ends the child when the test's scope is left, also after a failed expectation;
  // `signal` does so when the test is aborted.
  using other = spawn(process.execPath, ["--no-warnings", "--input-type=module", "--eval", holdScript("fgbd-7")], {
    stdio: ["ignore", "pipe", "inherit"],
    signal,
    killSignal: "SIGKILL",
  });
  const exited = once(other, "exit");
  // The script prints after its request has settled, so from here on the lease is held.
  await once(other.stdout, "data");
  expect(await acquire(createRecord("desktop-1"), HOUR_MS)).toMatchObject({
    kind: "occupied",
    snapshot: { kind: "active", record: { holderInstanceId: "fgbd-7", pid: other.pid } },
  });
  other.kill("SIGKILL");
  await exited;
  // Left behind by a program that was killed during a takeover.
  writeFileSync(at("3000.lock.turn"), "");
  // Dates the file to one second after 1970, far too old for a takeover that is still under way.
  utimesSync(at("3000.lock.turn"), 1, 1);
  const { snapshot } = await take(createRecord("desktop-1"));
  // The snapshot describes the lease as it was found, not the new one: it names `fgbd-7`, while
  // the lock already names `desktop-1`.
  expect(snapshot).toMatchObject({ kind: "stale", record: { holderInstanceId: "fgbd-7" } });
  expect(read("3000.lock")).toBe("desktop-1");
});

test("a holder that slept too long loses its lease, and gets it back when the new holder releases it", async () => {
  const { handle: sleeper } = await take(createRecord("desktop-1"));
  const { handle: next } = await take(createRecord("fgbd-7"));
  const readAll = () => readdirSync(at("")).map((name) => [name, read(name)]);
  const taken = readAll();
  // The refresh can neither write its record nor create the lock while `next` holds the lease, and
  // its attempts must leave both files as they were.
  await expect(sleeper.refresh()).rejects.toThrow("Port lease has been lost to another holder.");
  expect(readAll()).toEqual(taken);

  await next.release();
  // With the files gone, writing the record still fails, but the lock can be created anew, so the
  // same handle works again.
  await sleeper.refresh();
  expect(read("3000.lock")).toBe("desktop-1");

  const { handle: last } = await take(createRecord("fgbd-7"));
  const takenAgain = readAll();
  // The lock names another holder by now, so this release must not touch the files.
  await sleeper.release();
  expect(readAll()).toEqual(takenAgain);
  // A release must also succeed when the folder has vanished in the meantime.
  rmSync(runtimeDir, { recursive: true });
  await last.release();
});

test("a folder for leases that isn't the user's own is rejected", async () => {
  await take(createRecord("fgbd-7"));
  const theirs = join(runtimeDir, "theirs");
  // A real folder of another user would need that user's rights to create. A link is refused with
  // the same message, even though it leads to the user's own folder.
  symlinkSync(runtimeDir, theirs);
  const place = { localPort, runtimeDir: theirs, staleAfterMs: HOUR_MS };
  await expect(readPortLeaseSnapshot(place)).rejects.toThrow("belongs to another user");
  await expect(acquirePortLease({ ...place, record: createRecord("desktop-1") })).rejects.toThrow("another user");
});

test("only one of many programs takes over a stale lease", async () => {
  await take(createRecord("dead"));
  writeFileSync(at("3000.json"), JSON.stringify(old));
  const ids = Array.from({ length: 20 }, (_, index) => `desktop-${index}`);
  // The limit of an hour matters: the winner's new record counts as active, so the others end as
  // occupied. With `AT_ONCE`, they could take the lease from one another.
  const results = await Promise.all(ids.map((id) => acquire(createRecord(id), HOUR_MS)));
  const winners = results.flatMap((result) => (result.kind === "acquired" ? [result.handle.record] : []));
  expect(winners).toHaveLength(1);
  // Lock and record must come from the same winner; a mixture would mean that two takeovers had
  // overlapped.
  expect(read("3000.lock")).toBe(winners[0]!.holderInstanceId);
  expect(JSON.parse(read("3000.json"))).toEqual(winners[0]);
});

function createRecord(holderInstanceId: string) {
  return createPortLeaseRecord({
    alias: " box ",
    computeProvider: "e2b",
    holder: "desktop",
    holderInstanceId,
    instanceId: "i-1 ",
    localPort,
    ownerKey: "desktop:selected",
    remotePort: 8080,
  });
}

function acquire(record: ReturnType<typeof createRecord>, staleAfterMs: number) {
  return acquirePortLease({ localPort, record, runtimeDir, staleAfterMs });
}

async function take(record: ReturnType<typeof createRecord>) {
  // The limit is -1 rather than 0 because a record as old as allowed is still active: one written
  // in this same millisecond has an age of 0, and 0 would let it stand.
  const result = await acquire(record, AT_ONCE);
  if (result.kind === "occupied") throw new Error("The lease is occupied.");
  return result;
}

/** A script that takes the lease and keeps running, as another program does. */
function holdScript(id: string): string {
  // The record is made in this process and so carries its process id; the script replaces that
  // with its own before it asks for the lease.
  const request = { localPort, record: createRecord(id), runtimeDir, staleAfterMs: HOUR_MS };
  return `
    import { acquirePortLease } from ${JSON.stringify(program)};
    const request = ${JSON.stringify(request)};
    request.record.pid = process.pid;
    console.log((await acquirePortLease(request)).kind);
    setInterval(() => {}, 1_000);`;
}

function at(name: string): string {
  return join(runtimeDir, "port-leases", name);
}

function read(name: string): string {
  return readFileSync(at(name), "utf8");
}
