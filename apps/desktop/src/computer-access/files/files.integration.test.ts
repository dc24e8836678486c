/*
 * Runs inspection and copying end to end, with the real worker in a process of its own and a fake
 * service in place of the uploads. Each test gets a fresh home folder that also holds the folder
 * for copies. The shared teardown then checks that no copy and no power-save blocker is left,
 * whichever way the test's copies ended. Tests usually inspect an item, change something on disk
 * or in the service, and then copy with the old inspection.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { utilityProcess } from "@orvane/shell/system/utility-process";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CopyableItem } from "../computer-access-copy-inspection.ts";
import { type CopyTransfers, createComputerAccessFiles } from "./create-computer-access-files.ts";

const WORKER = fileURLToPath(import.meta.resolve("./desktop-computer-access-files.worker.ts"));

let home: string;
let tempDir: string;
const log = vi.fn();
/**
 * Holds the blockers that are active. Adding 1 to the empty set makes its size 1, so the returned
 * id is also the entry that `stop` deletes.
 */
const blockers = new Set<number>();
beforeEach(() => {
  // Resolved at once, since the system's temporary folder can itself be reached through a symlink,
  // while inspections report real paths.
  home = realpathSync(mkdtempSync(join(tmpdir(), "files-")));
  tempDir = join(home, "tmp/orvane-computer-access");
  // Must be set before a test creates its files object, which looks for the folder for copies
  // straight away.
  vi.stubEnv("TMPDIR", dirname(tempDir));
  log.mockClear();
});
afterEach(() => {
  vi.unstubAllEnvs();
  expect(blockers.size).toBe(0);
  // Also proves that the old file in the first test was removed, since that test never checks it
  // itself.
  expect(existsSync(tempDir) ? readdirSync(tempDir) : []).toEqual([]);
  rmSync(home, { recursive: true });
});

function write(path: string, content = "x"): string {
  const file = join(home, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
  return file;
}

/** Uploads to a fake service, which accepts everything unless a test says otherwise. */
function createFiles(change: Partial<CopyTransfers> = {}, options: { stepTimeoutMs?: number } = {}) {
  const session = { transferId: "t1", uploadStrategy: "single_put" };
  let arrived = Buffer.alloc(0);
  const transfers = {
    createUploadSession: vi.fn(async () => session),
    uploadFile: vi.fn(async ({ filePath }: { filePath: string }) => {
      // Checked during the upload, because the copy is deleted before `copy` settles. The mask
      // drops the file type bits and keeps the permissions.
      expect([statSync(filePath).mode & 0o777, statSync(tempDir).mode & 0o777]).toEqual([0o600, 0o700]);
      arrived = readFileSync(filePath);
      return { completedParts: [] };
    }),
    completeUpload: vi.fn(async () => {}),
    failUpload: vi.fn(async () => {}),
    ...change,
  };
  const files = createComputerAccessFiles({
    ...options,
    forkWorker: () => utilityProcess.fork(WORKER),
    home,
    log,
    powerSaveBlocker: { start: () => blockers.add(1).size, stop: (id) => blockers.delete(id) },
    transfers,
    userDataPath: join(home, "data"),
  });
  // A function rather than a value, since each upload replaces the buffer.
  return { ...files, transfers, arrived: () => arrived };
}

async function inspectItem(files: ReturnType<typeof createFiles>, path: string): Promise<CopyableItem> {
  const inspection = await files.inspect(path);
  expect(inspection.status).toBe("ok");
  return inspection as CopyableItem;
}

const copy = (files: ReturnType<typeof createFiles>, inspection: CopyableItem, signal = new AbortController().signal) =>
  files.copy({ inspection, signal });

test("a file and a folder arrive as they are", async () => {
  // Dated 1970, so it counts as stale. It has to exist before `createFiles`, which starts the
  // cleanup.
  utimesSync(write("tmp/orvane-computer-access/left by a killed client"), 0, 0);
  const files = createFiles();
  write("src/a b.txt", "hello");
  write("src/deep/.env", "X=1");
  symlinkSync("/etc/passwd", join(home, "src/link"));
  const file = await copy(files, await inspectItem(files, "~/src/a b.txt"));
  expect(file).toMatchObject({ outcome: "completed", result: { kind: "get", name: "a b.txt", sizeBytes: 5 } });
  expect(files.arrived().toString()).toBe("hello");

  const inspection = await inspectItem(files, join(home, "src"));
  // The link counts as a file but adds no bytes: three entries, and 5 + 3 = 8 bytes.
  expect(inspection).toMatchObject({ itemKind: "folder", fileCount: 3, sizeBytes: 8, sensitive: false });
  const folder = await copy(files, inspection);
  const sha256 = createHash("sha256").update(files.arrived()).digest("hex");
  const sizeBytes = files.arrived().length;
  expect(folder).toMatchObject({ result: { name: "src", transferId: "t1", fileCount: 3, sha256, sizeBytes } });
  expect(files.transfers.createUploadSession).toHaveBeenLastCalledWith({ fileName: "src.tar.gz", sha256, sizeBytes });
  const listing = execFileSync("tar", ["-tvz"], { input: files.arrived(), encoding: "utf8" });
  // The archive keeps the link as a link, so the content of its target never leaves the computer.
  expect(listing).toContain("./link -> /etc/passwd");
  expect(listing).toContain("./deep/.env");
});

// The two cases fail differently. For the file, the old path now leads to keys/notes and both
// lookups find the same inode, so only the resolved path gives the swap away. For the folder, the
// link itself also has another inode than the folder that was entered.
test.each(["src/notes", "src"])("nothing is copied if %s has been replaced since the person saw it", async (path) => {
  const files = createFiles();
  write("src/notes", "notes");
  write("keys/notes", "secret");
  const inspection = await inspectItem(files, `~/${path}`);
  renameSync(join(home, "src"), join(home, "moved"));
  symlinkSync(join(home, "keys"), join(home, "src"));
  expect(await copy(files, inspection)).toEqual({ outcome: "failed", failureReason: "read_failed", result: null });
  expect(files.transfers.createUploadSession).not.toHaveBeenCalled();
});

test.each(["src/notes", "src"])("%s isn't copied if it has grown too large since the person saw it", async (path) => {
  const files = createFiles();
  const notes = write("src/notes", "notes");
  const inspection = await inspectItem(files, `~/${path}`);
  // One byte over the limit. Extending the file this way keeps its inode, so only the size check
  // can refuse it.
  truncateSync(notes, 104_857_601);
  expect(await copy(files, inspection)).toEqual({ outcome: "failed", failureReason: "read_failed", result: null });
  expect(files.transfers.createUploadSession).not.toHaveBeenCalled();
  // Now 9 bytes instead of the 5 that were inspected: a changed size is accepted as long as it
  // stays within the limits.
  truncateSync(notes, 9);
  expect(await copy(files, inspection)).toMatchObject({ outcome: "completed" });
});

test("a copy can be stopped at any time, and the service is told when that ends an upload", async () => {
  const stop = new AbortController();
  const failUpload = vi.fn(async () => {});
  const stopped = { outcome: "stopped", failureReason: null, result: null };
  const files = createFiles({
    failUpload,
    // Resolves in spite of the stop, so the copy has to notice the signal by itself before
    // completing the upload.
    uploadFile: async () => {
      stop.abort();
      return { completedParts: [] };
    },
  });
  const inspection = await inspectItem(files, write("a"));
  expect(await copy(files, inspection, stop.signal)).toEqual(stopped);
  expect(failUpload.mock.calls).toEqual([[{ transferId: "t1", failureReason: "stopped" }]]);
  // The signal is already aborted here, so the copy ends before a worker is forked, and no second
  // session is created.
  expect(await copy(files, inspection, stop.signal)).toEqual(stopped);
  expect(files.transfers.createUploadSession).toHaveBeenCalledOnce();
  expect(log).not.toHaveBeenCalled();
});

test("a stop also ends the programs that pack the copy", async () => {
  // Stands in for tar. It writes down its process id, and `exec` lets sleep take over that same
  // id, so the test can watch a single process.
  const tar = write("bin/tar", `#!/bin/sh\necho $$ > ${home}/packing\nexec sleep 60\n`);
  chmodSync(tar, 0o755);
  vi.stubEnv("PATH", `${dirname(tar)}:${process.env.PATH}`);
  const files = createFiles();
  const stop = new AbortController();
  // Cutting off "/a" leaves the folder, which is needed because single files are copied without
  // tar.
  const copying = copy(files, await inspectItem(files, write("src/a").slice(0, -2)), stop.signal);
  const pid = await vi.waitFor(() => {
    // The file may be missing or still empty at first. Empty text gives 0, which fails the next
    // check and leads to another try.
    const written = Number(readFileSync(join(home, "packing"), "utf8"));
    expect(written).toBeGreaterThan(1);
    return written;
  });
  stop.abort();
  expect((await copying).outcome).toBe("stopped");
  // Signal 0 only asks whether the process exists, and ESRCH means that it is gone.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
});

test("a failed copy says why it failed", async () => {
  const fail = async () => {
    // Carries a code that would mean "read_denied" during reading, to show that the service's
    // errors are judged by their stage instead.
    throw Object.assign(new Error("No."), { code: "EPERM" });
  };
  // Inspected with the default time limit, since the limit of 1 ms used below would end the
  // inspection too.
  const inspection = await inspectItem(createFiles(), write("a"));
  const explain = async (files: ReturnType<typeof createFiles>) => (await copy(files, inspection)).failureReason;
  expect(await explain(createFiles({ createUploadSession: fail }))).toBe("upload_unavailable");
  expect(await explain(createFiles({ uploadFile: fail, failUpload: fail }))).toBe("upload_failed");
  expect(await explain(createFiles({ completeUpload: fail }))).toBe("upload_unavailable");
  expect(await explain(createFiles({}, { stepTimeoutMs: 1 }))).toBe("timed_out");
  expect(log.mock.calls[0]).toEqual(['desktop_computer_access_copy_failed error="No."']);
  // If the folder for copies is a symlink, nothing is copied, and no old file in the symlink's target is deleted.
  rmSync(tempDir, { recursive: true });
  symlinkSync(home, tempDir);
  // Makes the file look stale, so a cleanup that followed the symlink would delete it.
  utimesSync(inspection.realPath, 0, 0);
  expect(await explain(createFiles())).toBe("read_failed");
  expect(existsSync(inspection.realPath)).toBe(true);
  // In a temporary folder that all users share, another user may have taken the path: copies work all the same.
  vi.stubEnv("HOME", home);
  chmodSync(dirname(tempDir), 0o1777);
  // Null means that the copy succeeded. The fake upload's permission check follows the symlink to
  // the home folder, which `mkdtempSync` created with mode 0o700.
  expect(await explain(createFiles())).toBeNull();
  // Removes only the link. Otherwise the teardown would list the home folder through it and find
  // files.
  rmSync(tempDir);
});
