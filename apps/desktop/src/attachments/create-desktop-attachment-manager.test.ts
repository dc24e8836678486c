/*
 * Runs the attachment manager against real files, the system's tar and local HTTP servers, then
 * looks at what is left on disk and held open. Before each test, fresh home and temp folders are
 * made and TMPDIR points to the second, so an empty listing of temp shows that no copy was kept.
 * The tests register files or folders, read, hash or upload them through the returned handles, and
 * revoke the handles where cleanup is being checked. Some tests need Linux, because open files are
 * listed through /proc.
 */
import { execFileSync, spawn } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import {
  createDesktopAttachmentManager,
  type DesktopAttachmentManagerDeps,
} from "./create-desktop-attachment-manager.ts";
import { removeStaleDesktopAttachmentTempRoots } from "./temp-roots.ts";

/** The folders of the person's files and of the client's copies. */
let home: string;
let temp: string;

beforeEach(() => {
  const root = mkdtempSync(join(tmpdir(), "attachments-"));
  [home = "", temp = ""] = ["home", "temp"].map((name) => join(root, name));
  for (const path of [home, temp]) mkdirSync(path);
  // On POSIX systems, tmpdir() reads TMPDIR at each call, so the client's copies land in this
  // folder. The root above was made before this line and therefore lies in the real temporary
  // folder.
  vi.stubEnv("TMPDIR", temp);
  // Vitest runs a function returned from beforeEach after the test, whether it passed or failed.
  return () => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true });
  };
});

const create = (deps: Partial<DesktopAttachmentManagerDeps> = {}) =>
  createDesktopAttachmentManager({ pickFiles: async () => [], ...deps });

/**
 * The name doubles as the content by default, so that a test can tell from the bytes which file it
 * got.
 */
function write(name: string, content: string | Buffer = name): string {
  writeFileSync(join(home, name), content);
  return join(home, name);
}

function writeFolder(name: string, content: Record<string, string>): string {
  mkdirSync(join(home, name));
  for (const [file, text] of Object.entries(content)) write(join(name, file), text);
  return join(home, name);
}

/** Files of the person that this process holds open. */
function listOpenFiles(): string[] {
  // The descriptor used for this listing is closed by the time its link is read, so readlinkSync
  // can throw for it. The empty string returned then doesn't start with home and is filtered out.
  const targets = readdirSync("/proc/self/fd").map((fd) => {
    try {
      return readlinkSync(`/proc/self/fd/${fd}`);
    } catch {
      return "";
    }
  });
  return targets.filter((target) => target.startsWith(home));
}

/**
 * Names that go wrong if they are passed through a shell, taken for options or patterns, or
 * trimmed. The last one has 85 characters of 3 bytes, 255 in all, the most that common file
 * systems allow: a copy on disk couldn't have this name plus ".tar.gz".
 */
const NAMES = [
  "-rf --help",
  ".env",
  " blanks around ",
  "two\nlines",
  `"quoted" 'twice' $(touch x) \\`,
  "[glob]*?",
  "übergrößenträger.PNG",
  "図".repeat(85),
];

test("files and folders are attached completely, whatever their names", async () => {
  const manager = create();
  const read = async (id: string) => Buffer.from((await manager.readPickedFileBytes(id)).bytes);
  const { files } = await manager.registerEntries(NAMES.map((name) => write(name)));
  expect(files.map(({ name }) => name)).toEqual(NAMES);
  for (const { name, pickedHandleId } of files) {
    expect(String(await read(pickedHandleId))).toBe(name);
    await manager.revokePickedFile(pickedHandleId);
  }

  // The folders get the same names in the same place, so the files must go first.
  for (const path of NAMES) rmSync(join(home, path));
  // Each folder contains a file with the folder's own name. Unpacking must yield that name alone,
  // since .DS_Store and ._notes are left out of archives.
  const folders = NAMES.map((name) => writeFolder(name, { [name]: "inside", ".DS_Store": "", "._notes": "" }));
  const batch = await manager.registerEntries(folders);
  expect(batch).toMatchObject({
    files: NAMES.map((name) => ({ name: `${name}.tar.gz`, mimeType: "application/vnd.orvane.folder+gzip" })),
    oversizedFolderName: null,
  });
  for (const [index, { pickedHandleId, sizeBytes }] of batch.files.entries()) {
    const archive = await read(pickedHandleId);
    const sha256 = createHash("sha256").update(archive).digest("hex");
    expect(await manager.computePickedFileSha256(pickedHandleId)).toEqual({ pickedHandleId, sha256, sizeBytes });
    const unpacked = mkdtempSync(join(home, "unpacked-"));
    execFileSync("tar", ["-xzf", "-", "-C", unpacked], { input: archive });
    expect(readdirSync(unpacked)).toEqual([NAMES[index]]);
    await manager.revokePickedFile(pickedHandleId);
  }
  // Revoking the handles has removed the archives together with the folders that held them.
  expect(readdirSync(temp)).toEqual([]);
});

test("the client's own copies are left out of a folder's archive", async () => {
  const manager = create();
  // Puts a copy into temp, which is then attached itself. The new archive is written there too, so
  // without the exclusion tar would also come across its own output.
  await manager.importBrowserFiles([{ name: "copy", mimeType: "", bytes: new ArrayBuffer(9) }]);
  writeFileSync(join(temp, "notes"), "");
  const { files } = await manager.registerEntries([temp]);
  const { bytes } = await manager.readPickedFileBytes(files[0]!.pickedHandleId);
  expect(String(execFileSync("tar", ["-tzf", "-"], { input: Buffer.from(bytes) }))).toBe("./\n./notes\n");
});

test("a folder can be attached while a program writes in it", async ({ signal }) => {
  const folder = writeFolder("project", {});
  // Random bytes don't compress, which keeps tar busy with this file long enough for it to grow
  // meanwhile. GNU tar reports that with exit code 1, which mustn't count as a failure.
  write("project/log", randomBytes(10_000_000));
  // The using declaration kills the shell when the test's scope ends; otherwise its endless loop
  // would go on filling the disk.
  using server = spawn("sh", ["-c", "while echo served; do :; done >> log"], {
    cwd: folder,
    killSignal: "SIGKILL",
    signal,
  });
  // If the test's signal aborts, the child emits an error event, which would be thrown if nothing
  // listened.
  server.on("error", () => {});
  // The log starts with exactly 10,000,000 bytes, so a larger size proves that the loop is
  // writing.
  await vi.waitFor(() => expect(statSync(join(folder, "log")).size).toBeGreaterThan(10_000_000));
  const { files } = await create().registerEntries([folder]);
  expect(files).toMatchObject([{ name: "project.tar.gz" }]);
});

// An outcome that is a string is the message of the expected rejection; an object is the batch
// that the call returns. The oversized folder precedes a missing path, so its result also shows
// that entries are handled in order and that the first failure decides.
test.each<[why: string, paths: () => string[], outcome: object | string]>([
  [
    "a folder that is too large",
    () => [
      writeFolder("large", { noise: String(crypto.getRandomValues(new Uint8Array(9_000))) }),
      join(home, "nowhere"),
    ],
    { files: [], oversizedFolderName: "large" },
  ],
  ["a path that leads nowhere", () => [join(home, "nowhere")], "ENOENT"],
  [
    "a pipe that nobody writes to",
    () => {
      // Opening a pipe for reading normally waits for a writer, so a plain open would hang here
      // instead of failing.
      execFileSync("mkfifo", [join(home, "pipe")]);
      return [join(home, "pipe")];
    },
    "Selected attachment is no longer a file.",
  ],
])("keeps nothing of a batch that contains %s", async (_why, paths, outcome) => {
  // The large folder holds 9,000 random bytes as decimal text. Gzip can't get that much randomness
  // below 5,000 bytes, while the small folder stays far under the limit.
  const manager = create({ maxFolderArchiveBytes: 5_000 });
  // These two succeed first and leave different things to clean up: an open descriptor for the
  // file, and an archive in temp for the folder.
  const others = [write("first"), writeFolder("small", { file: "text" })];
  const batch = manager.registerEntries([...others, ...paths()]);
  if (typeof outcome === "string") await expect(batch).rejects.toThrow(outcome);
  else expect(await batch).toEqual(outcome);
  expect([readdirSync(temp), listOpenFiles()]).toEqual([[], []]);
});

test("a folder is refused if tar is missing, or where only files are allowed", async () => {
  const folder = writeFolder("folder", {});
  await expect(create().registerDroppedPaths([write("first"), folder])).rejects.toThrow("no longer a file.");
  // The temp folder is empty, so no program can be found through this PATH.
  vi.stubEnv("PATH", temp);
  await expect(create().registerEntries([folder])).rejects.toThrow("spawn tar ENOENT");
  expect([readdirSync(temp), listOpenFiles()]).toEqual([[], []]);
});

test("if another file takes its path, a picked file has the new content, and a dropped one keeps its own", async () => {
  const path = write("notes", "dropped");
  const pickFiles = vi.fn(async () => [path]);
  const manager = create({ pickFiles });
  const [dropped = "", picked = ""] = [await manager.registerDroppedPaths([path]), await manager.pickFiles(null)].map(
    ({ files }) => files[0]!.pickedHandleId,
  );
  // Renaming keeps the file itself, so the descriptor held for the dropped file still leads to the
  // old content, while the path now leads to the new file.
  renameSync(path, join(home, "elsewhere"));
  write("notes", "another");
  const read = async (id: string) => atob((await manager.readPickedFile(id)).base64);
  // The dropped file is read twice because its descriptor is shared between reads: the second must
  // start at the first byte again.
  expect([await read(dropped), await read(picked), await read(dropped)]).toEqual(["dropped", "another", "dropped"]);

  rmSync(path);
  // The error leaves out the path, which pages must not learn.
  await expect(manager.computePickedFileSha256(picked)).rejects.toThrow(/^ENOENT: no such file or directory$/);
  // The failed measurement in the call before has revoked the handle, so the error is now the one
  // for unknown handles.
  await expect(manager.readPickedFile(picked)).rejects.toThrow("Selected attachment is no longer available.");
  expect(await manager.describePickedFile(picked)).toBeNull();
  expect([await manager.revokePickedFile(dropped), await manager.revokePickedFile(dropped)]).toEqual([true, false]);
  expect(listOpenFiles()).toEqual([]);

  // Folders go through registerEntries, so even an empty selection carries oversizedFolderName.
  pickFiles.mockResolvedValue([]);
  expect(await manager.pickFolders(null)).toEqual({ files: [], oversizedFolderName: null });
});

test("a growing log is uploaded as it was when its hash was computed", async () => {
  const arrived = Promise.withResolvers<string>();
  const server = createServer(async (request, response) => {
    arrived.resolve(await text(request));
    response.end();
  }).listen(0, "127.0.0.1");
  // Closing the server alone would wait for connections that the client keeps alive.
  onTestFinished(() => void server.close().closeAllConnections());
  await vi.waitFor(() => expect(server.listening).toBe(true));
  const uploadUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  const manager = create();
  const log = write("build.log", "one\n");
  const { files } = await manager.registerPaths([log]);
  const { pickedHandleId } = files[0]!;
  const send = (sizeBytes: number) =>
    manager.uploadPickedFileToObjectTransfer({
      onProgress() {},
      pickedHandleId,
      uploadSession: { sizeBytes, uploadStrategy: "single_put", singlePutUpload: { uploadUrl } },
    });
  // The log grows from 4 to 8 bytes after its registration. Computing the hash measures it anew
  // and covers all 8; the next line makes it 14. An upload of 4 bytes is then refused, and one of
  // 8 sends just the hashed part.
  appendFileSync(log, "two\n");
  const { sha256, sizeBytes } = await manager.computePickedFileSha256(pickedHandleId);
  appendFileSync(log, "three\n");
  // The upload must have the size that was hashed.
  await expect(send(4)).rejects.toThrow("Desktop transfer source file size changed.");
  await send(sizeBytes);
  const content = await arrived.promise;
  expect([content, sha256]).toEqual(["one\ntwo\n", createHash("sha256").update(content).digest("hex")]);
});

test("revoking a dropped file during its upload doesn't send bytes of the file that is opened next", async () => {
  const arrived: Buffer[] = [];
  const ended = Promise.withResolvers<void>();
  const server = createServer((request: IncomingMessage) => {
    // The close event comes for complete and for broken requests, so the promise settles in both
    // cases.
    request.on("data", (chunk: Buffer) => arrived.push(chunk)).on("close", ended.resolve);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close().closeAllConnections());
  await vi.waitFor(() => expect(server.listening).toBe(true));

  // Far more than the sockets buffer, so the upload is still under way when its first progress
  // arrives.
  const sizeBytes = 50_000_000;
  const manager = create();
  const { files } = await manager.registerDroppedPaths([write("secret", Buffer.alloc(sizeBytes, "a"))]);
  const [{ pickedHandleId } = { pickedHandleId: "" }] = files;
  const next = write("next", Buffer.alloc(sizeBytes, "b"));
  const uploadUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  // POSIX gives a newly opened file the lowest free descriptor number, usually the one just
  // closed. An upload that went on reading by that number would send bytes of the next file, all
  // of them "b".
  const takeBack = vi.fn(async () => {
    await manager.revokePickedFile(pickedHandleId);
    // Reuses the closed file's descriptor.
    return open(next);
  });
  const upload = manager.uploadPickedFileToObjectTransfer({
    // Progress is reported repeatedly, but the handle must be revoked only once, after some bytes
    // have gone out.
    onProgress: ({ uploadedBytes }) => void (uploadedBytes > 0 && !takeBack.mock.calls.length && takeBack()),
    pickedHandleId,
    uploadSession: { sizeBytes, uploadStrategy: "single_put", singlePutUpload: { uploadUrl } },
  });
  await expect(upload).rejects.toThrow("Selected attachment is no longer available.");
  // Waits until the server has seen the end of the request; bytes still on their way would escape
  // the check below.
  await ended.promise;
  await (await takeBack.mock.results[0]!.value).close();
  expect(Buffer.concat(arrived).includes("b")).toBe(false);
});

// A type given by the page wins, trimmed and in lower case. An empty one is guessed from the
// extension or becomes null, and a .png counts as an image even under a generic type. Names lose
// their folders but nothing else: the 90 characters of 3 bytes make 270, too long for a file's
// name on disk, and are still shown in full.
test.each([
  [
    { name: "", mimeType: " IMAGE/JPEG " },
    { name: "pasted-image-1.jpeg", mimeType: "image/jpeg", isImage: true },
  ],
  [
    { name: "notes", mimeType: "text/plain" },
    { name: "notes", mimeType: "text/plain", isImage: false },
  ],
  [
    { name: "photo.HEIC", mimeType: "" },
    { name: "photo.HEIC", mimeType: "image/heic", isImage: true },
  ],
  [
    { name: "scan.png", mimeType: "application/octet-stream" },
    { name: "scan.png", mimeType: "application/octet-stream", isImage: true },
  ],
  [
    { name: "../../x/report.txt", mimeType: "" },
    { name: "report.txt", mimeType: null, isImage: false },
  ],
  [
    { name: "10:30\0.txt", mimeType: "" },
    { name: "10:30\0.txt", mimeType: null, isImage: false },
  ],
  [
    { name: "図".repeat(90), mimeType: "" },
    { name: "図".repeat(90), mimeType: null, isImage: false },
  ],
])("a page's file %o is kept as %o", async (file, kept) => {
  const manager = create();
  // A view of bytes 1 to 7 in a buffer of 9. Keeping the whole buffer would store the brackets as
  // well.
  const bytes = new TextEncoder().encode("[content]").subarray(1, 8);
  const { files } = await manager.importBrowserFiles([{ ...file, bytes }]);
  expect(files).toMatchObject([{ ...kept, sizeBytes: 7 }]);
  const { pickedHandleId } = files[0]!;
  const base64 = btoa("content");
  expect(await manager.readPickedFile(pickedHandleId)).toMatchObject({
    base64,
    dataUrl: kept.isImage ? `data:${kept.mimeType};base64,${base64}` : null,
  });
  await manager.revokePickedFile(pickedHandleId);
  expect(readdirSync(temp)).toEqual([]);
});

const MIB = 1024 ** 2;
// Each row has the name, the file's size, the decoded dimensions and those of the resulting JPEG,
// or null if the bytes stay unchanged. Exactly 4 MiB is still small enough; one byte more causes a
// new encoding at the same dimensions. For 4,097 by 1, the height scales to 0.4999 and would round
// to 0, so it is raised to 1.
test.each([
  ["photo.jpg", 4 * MIB, [2_048, 1_536], null],
  ["photo.jpg", 4 * MIB + 1, [2_000, 1_500], [2_000, 1_500]],
  ["photo.JPG", MIB, [4_000, 3_000], [2_048, 1_536]],
  ["photo.webp", MIB, [4_097, 1], [2_048, 1]],
  ["photo.jpg", MIB, [0, 0], null],
  ["drawing.png", 5 * MIB, [8_000, 8_000], null],
])("shrinks only large photos: %s, %d bytes, %o -> %o", async (name, sizeBytes, [width = 0, height = 0], shown) => {
  // Stands in for a decoded image. Its JPEG is just its dimensions as JSON, so the expected size
  // can be read from the returned bytes.
  const imageOf = (size: { width: number; height: number }) => ({
    getSize: () => size,
    isEmpty: () => size.width === 0,
    resize: ({ width = 0, height = 0 }) => imageOf({ width, height }),
    toJPEG: () => Buffer.from(JSON.stringify([size.width, size.height])),
    toBitmap: () => Buffer.alloc(0),
    toPNG: () => Buffer.alloc(0),
  });
  const images = { createFromBitmap: vi.fn(), createFromBuffer: () => imageOf({ width, height }) };
  const manager = create({ images });
  const path = write(name, "");
  // Extends the empty file with zeros to the wanted size, without building a buffer for it.
  truncateSync(path, sizeBytes);
  const { files } = await manager.registerPaths([path]);
  const { bytes, mimeType, ...description } = await manager.readPickedFileBytes(files[0]!.pickedHandleId);
  expect(description).toMatchObject({ name, sizeBytes: bytes.byteLength });
  if (shown) expect([mimeType, Buffer.from(bytes).toString()]).toEqual(["image/jpeg", JSON.stringify(shown)]);
  else expect(bytes.byteLength).toBe(sizeBytes);
  // Shrinking affects only what is read: the description keeps the stored file's size.
  expect(await manager.describePickedFile(files[0]!.pickedHandleId)).toMatchObject({ sizeBytes });
});

test("copies left by an earlier run are removed after a day", async () => {
  const hours = { "orvane-desktop-attachment-old": 25, "orvane-desktop-attachment-new": 23, "orvane-other": 99 };
  for (const [name, age] of Object.entries(hours)) {
    mkdirSync(join(temp, name));
    writeFileSync(join(temp, name, "copy"), "");
    const changed = Date.now() / 1_000 - age * 3_600;
    // Comes after the copy is written, since adding a file sets the folder's modification time to
    // now. The times are in seconds.
    utimesSync(join(temp, name), changed, changed);
  }
  // Another user could put this symlink there: neither it nor its target may be removed.
  symlinkSync(join(temp, "orvane-other"), join(temp, "orvane-desktop-attachment-theirs"));
  // The symlink's target is 99 hours old, so following the link would make it look stale.
  await removeStaleDesktopAttachmentTempRoots(temp);
  const left = ["orvane-desktop-attachment-new", "orvane-desktop-attachment-theirs", "orvane-other"];
  expect(readdirSync(temp).sort()).toEqual(left);
});
