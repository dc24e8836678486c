/*
 * Runs real uploads from a temporary file to an HTTP server on this machine, and checks results,
 * requests, progress and errors. `begin` prepares each test: it writes the file, starts the server
 * and returns upload sessions whose addresses point to it. The server records a request before it
 * answers, so broken ones are counted too. Queued answers are used up one per request, and after
 * them the server accepts whatever arrives.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { inspect } from "node:util";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { uploadDesktopObjectTransferFromLocalFile as upload } from "./upload-desktop-object-transfer-from-local-file.ts";

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

/**
 * With 26 letters, a part's body can be compared with a slice between the same byte positions.
 */
const CONTENT = "abcdefghijklmnopqrstuvwxyz";
/**
 * Stands in the query of the upload addresses, so that tests can check that neither errors nor
 * warnings repeat it.
 */
const SECRET = "signature=hush";

// Keeps retry warnings out of the test output and records their arguments.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

/** Creates a file, and a storage server that gives `answers` to its first requests and then accepts everything. */
async function begin(content: string | Buffer = CONTENT, answers: Answer[] = []) {
  const folder = mkdtempSync(join(tmpdir(), "transfers-"));
  const filePath = join(folder, "notes.txt");
  writeFileSync(filePath, content);
  const requests: { part: string; body: string; type?: string }[] = [];
  const server = createServer(async (request, response) => {
    // The address ends in `&part=` and a part number or `all`, which tells the requests apart
    // later.
    const entry = { part: request.url!.split("&part=")[1]!, body: "", type: request.headers["content-type"] };
    requests.push(entry);
    const answer = answers.shift();
    if (answer) return answer(request, response);
    // If the connection ends before the whole body has arrived, `buffer` rejects and the entry
    // says "cut".
    entry.body = String(await buffer(request).catch(() => "cut"));
    response.writeHead(200, { etag: ` "etag ${entry.part}" ` }).end();
  });
  // If an answer is queued, sends no "100 Continue": the answer may refuse the request before its body arrives.
  server.on("checkContinue", (request, response) => {
    if (!answers.length) response.writeContinue();
    // Node emits `checkContinue` in place of `request`, so the request is passed on by hand to
    // reach the handler above.
    server.emit("request", request, response);
  });
  // Port 0 lets the system choose a free port, which is read from `server.address()` below.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // Connections kept open for reuse would otherwise delay the end of the server.
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true });
  });

  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/file?${SECRET}&part=`;
  const sizeBytes = content.length;
  const part = (partNumber: number, startByte: number, endByteExclusive: number) => ({
    ...{ partNumber, startByte, endByteExclusive },
    uploadUrl: address + partNumber,
  });
  const progress: number[] = [];
  return {
    ...{ filePath, progress, requests },
    onProgress: ({ uploadedBytes }: { uploadedBytes: number }) => void progress.push(uploadedBytes),
    single: {
      sizeBytes,
      contentType: " text/plain ",
      uploadStrategy: " single_put ",
      singlePutUpload: { uploadUrl: `${address}all` },
      multipartUpload: null,
    },
    // Takes the end of each part: `multipart(10, 26)` gives the ranges 0 to 10 and 10 to 26. They
    // are listed in reverse, so that the tests also show that the result is ordered by part
    // number.
    multipart: (...ends: number[]) => {
      const parts = ends.map((end, index) => part(index + 1, ends[index - 1] ?? 0, end));
      return { sizeBytes, uploadStrategy: "multipart", multipartUpload: { parts: parts.reverse() } };
    },
  };
}

test("a file is uploaded in one piece or in parts, even if its path is gone", async () => {
  const { filePath, multipart, progress, requests, single, ...listener } = await begin();
  expect(await upload({ ...listener, filePath, uploadSession: single })).toEqual({ completedParts: [] });
  await using fileHandle = await open(filePath);
  // From here on the content can be reached only through the open handle.
  rmSync(filePath);
  expect(await upload({ ...listener, fileHandle, uploadSession: multipart(10, 26) })).toEqual({
    completedParts: [
      { etag: '"etag 1"', partNumber: 1 },
      { etag: '"etag 2"', partNumber: 2 },
    ],
  });
  // Parts are sent in parallel and may arrive in any order, so they are sorted before the
  // comparison.
  expect(requests.sort((a, b) => a.part.localeCompare(b.part))).toEqual([
    { part: "1", body: CONTENT.slice(0, 10), type: undefined },
    { part: "2", body: CONTENT.slice(10), type: undefined },
    { part: "all", body: CONTENT, type: "text/plain" },
  ]);
  // The upload in one piece reports 0 at its start, 26 once the bytes are read and 26 again at its
  // end. The next 0 is the start of the upload in parts.
  expect(progress.slice(0, 4)).toEqual([0, 26, 26, 0]);
  expect(progress.at(-1)).toBe(26);
});

/**
 * Closes the connection without an answer, which the client sees as `ECONNRESET`.
 */
const hangUp: Answer = ({ socket }) => socket.destroy();
const status =
  (code: number): Answer =>
  (_, response) =>
    response.writeHead(code, { connection: "close", location: "/elsewhere" }).end("<Error>");

// Each case has the queued answers, the expected number of requests and, if the upload has to
// fail, some fields of its error. Only a broken connection or a 417 leads to a second request, and
// there is no third.
test.each<[what: string, answers: Answer[], requests: number, error?: object]>([
  ["breaks the connection once", [hangUp], 2],
  ["refuses `Expect: 100-continue`", [status(417)], 2],
  ["always breaks the connection", [hangUp, hangUp, hangUp], 2, { code: "ECONNRESET" }],
  ["no longer accepts the address", [status(403)], 1, { statusCode: 403, statusMessage: "Forbidden" }],
  ["redirects", [status(307)], 1, { message: "Desktop transfer upload failed with status 307." }],
  ["accepts the file before it has arrived", [status(200)], 1, { message: "The upload was answered before its end." }],
])("when storage %s, the upload is retried only if that can help", async (_what, answers, count, error) => {
  const { multipart: _, progress, requests, single, ...listener } = await begin(CONTENT, answers);
  // A failure becomes the outcome instead of being thrown, so that both kinds of cases share the
  // checks below.
  const outcome = await upload({ ...listener, uploadSession: single }).catch((failure: unknown) => failure);
  expect(outcome).toMatchObject(error ?? { completedParts: [] });
  expect(requests.length).toBe(count);
  // Each attempt reports 0 once when it starts, so the zeros count the attempts.
  expect(progress.filter((bytes) => bytes === 0).length).toBe(count);
  expect(inspect([outcome, vi.mocked(console.warn).mock.calls])).not.toContain(SECRET);
});

test("a part without an ETag ends the upload", async () => {
  // While an answer is queued the server sends no "100 Continue", so this one sends it itself. It
  // then reads the whole body, because an answer before the end would fail for another reason.
  const unmarked: Answer = (request, response) => {
    response.writeContinue();
    request.resume().on("end", () => response.end());
  };
  const { multipart, filePath } = await begin(CONTENT, [unmarked]);
  await expect(upload({ filePath, uploadSession: multipart(26) })).rejects.toThrow("upload part missing ETag.");
});

test.each([
  ["in one piece", 1],
  ["in parts", 3],
])("an upload fails and stops reading the file if it shrinks while being sent %s", async (_how, partCount) => {
  // Large enough that the file is still being read when the first progress arrives. Three parts
  // end at 20, 40 and 60 million bytes.
  const size = 60_000_000;
  const { filePath, multipart, requests, single } = await begin(Buffer.alloc(size));
  const ends = Array.from({ length: partCount }, (_, index) => ((index + 1) * size) / partCount);
  await using fileHandle = await open(filePath);
  const read = vi.spyOn(fileHandle, "read");
  // The 0 reported at the start changes nothing. The first real progress cuts the file to 10 bytes
  // while the rest is still to be read.
  const onProgress = ({ uploadedBytes }: { uploadedBytes: number }) => uploadedBytes && truncateSync(filePath, 10);
  const uploadSession = partCount > 1 ? multipart(...ends) : single;
  await expect(upload({ fileHandle, onProgress, uploadSession })).rejects.toThrow("source file size changed.");
  // The reads are counted as soon as the upload has failed. The count must be the same after the
  // server has seen every request break off, or something would still be using the caller's
  // handle.
  const { length } = read.mock.calls;
  await vi.waitFor(() => expect(requests.map(({ body }) => body)).toEqual(ends.map(() => "cut")));
  expect(read.mock.calls.length).toBe(length);
});

test("an upload can be canceled at any time", async () => {
  // `calledOff` is declared on the next line, which works because the answer runs only when a
  // request arrives.
  const { filePath, requests, single } = await begin(CONTENT, [() => calledOff.abort(new Error("Called off."))]);
  const calledOff = new AbortController();
  const { signal } = calledOff;
  // The first round is canceled by the server's answer. The second starts with a signal that is
  // already aborted and must send nothing, so the count stays at 1.
  for (const _ of ["on its way", "before it"]) {
    await expect(upload({ filePath, signal, uploadSession: single })).rejects.toThrow("Called off.");
  }
  expect(requests.length).toBe(1);
});

// Each change replaces fields of a valid session for one piece, so the case differs from it only
// in what is being tested.
test.each<[what: string, change: object, message: string]>([
  ["an empty file", { sizeBytes: 0 }, "Desktop transfer size must be a positive integer."],
  ["a size that is no number", { sizeBytes: "26" }, "Desktop transfer size must be a positive integer."],
  ["another size than the file's", { sizeBytes: 27 }, "Desktop transfer source file size changed."],
  ["an unknown strategy", { uploadStrategy: "pigeon" }, "Desktop transfer upload strategy is unsupported."],
  ["a strategy without its address", { singlePutUpload: null }, "Desktop transfer single PUT session is invalid."],
  [
    "an address that isn't HTTP",
    { singlePutUpload: { uploadUrl: `ftp://host/?${SECRET}` } },
    "Desktop transfer single PUT upload URL must be an HTTP URL.",
  ],
  ["an invalid address", { singlePutUpload: { uploadUrl: `//?${SECRET}` } }, "Invalid URL"],
  ["no parts", { uploadStrategy: "multipart", multipartUpload: { parts: [] } }, "multipart session has no parts."],
  [
    "an empty part",
    {
      uploadStrategy: "multipart",
      multipartUpload: { parts: [{ partNumber: 1, startByte: 4, endByteExclusive: 4, uploadUrl: "http://host" }] },
    },
    "Desktop transfer multipart part range is invalid.",
  ],
])("an upload session with %s is refused before any request", async (_what, change, message) => {
  const { filePath, requests, single } = await begin();
  const error = await upload({ filePath, uploadSession: { ...single, ...change } }).catch((failure: Error) => failure);
  expect(error).toMatchObject({ message: expect.stringContaining(message) });
  // Two of the cases have the secret in a refused address, and the error must not quote it.
  expect(inspect(error)).not.toContain(SECRET);
  expect(requests).toEqual([]);
});

test("only a file can be sent", async () => {
  const { filePath, single } = await begin();
  // The folder around the file exists, but it isn't a file itself.
  const filesFolder = join(filePath, "..");
  await expect(upload({ filePath: filesFolder, uploadSession: single })).rejects.toThrow("no longer a file.");
  await expect(upload({ filePath: " ", uploadSession: single })).rejects.toThrow("local file path is invalid.");
});
