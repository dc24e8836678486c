/*
 * Runs the upload functions against a real HTTP server on the loopback address and checks what was
 * stored, reported and retried. `begin` sets up one server, one temporary file and one set of
 * recording arrays per test, then returns `sendParts` and `sendWhole`, which feed those arrays
 * through their callbacks. A test scripts failures as a queue of answers per part number, and once
 * a queue is empty the server accepts the part. Waits between attempts are recorded instead of
 * slept, so retries take no real time.
 */
import dns from "node:dns";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { type AddressInfo, createServer as createTcpServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { inspect } from "node:util";
import { expect, onTestFinished, test, vi } from "vitest";
import type { BundleUploadProgress } from "./create-upload-progress-reporter.ts";
import { putFileRange } from "./put-file-range.ts";
import { uploadFileWithProgress } from "./upload-file-with-progress.ts";
import { uploadMultipartFileWithProgress } from "./upload-multipart-file-with-progress.ts";

/**
 * Ten bytes, cut at 0, 4 and 8, give parts of 4, 4 and 2 bytes, so the last part is shorter than
 * the others.
 */
const CONTENT = "0123456789";
/**
 * Part of the query of the upload URLs, so a test can search an error for it to see whether a URL
 * leaked.
 */
const SECRET = "signature=hush";

type Answer = (request: IncomingMessage, response: ServerResponse) => unknown;

/** Starts a storage server that sends the `answers` for a part, one for each request, and then accepts the part. */
async function begin(answers: Partial<Record<number, Answer[]>> = {}, idleTimeoutMs = 20_000) {
  const folder = mkdtempSync(join(tmpdir(), "transport-"));
  const filePath = join(folder, "bundle");
  writeFileSync(filePath, CONTENT);
  const stored = new Map<number, string>();
  const addresses: string[] = [];
  const server = createServer(async (request, response) => {
    // The part number travels in the query. `sendWhole` uses 0, which no real part has.
    const partNumber = Number(/part=(\d+)/.exec(request.url!)?.[1]);
    addresses.push(request.url!);
    // Takes the scripted answer out of the queue, so the next request for the same part gets the
    // next one.
    const answer = answers[partNumber]?.shift();
    if (answer) return answer(request, response);
    // Reading fails when the client drops the request midway. Such a part must not count as
    // stored.
    const content = await buffer(request).catch(() => null);
    if (!content) return;
    stored.set(partNumber, content.toString());
    // The spaces around the quoted value are deliberate: the tests expect the ETag without them,
    // but with its quotes.
    response.writeHead(200, { etag: ` "etag-${partNumber}" ` }).end();
  });
  // Port 0 lets the system pick a free port, which is read from `server.address()` afterwards.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // Requests that were never answered still hold their connections, and `close` alone would wait
    // for those.
    server.closeAllConnections();
    server.close();
    rmSync(folder, { recursive: true });
  });

  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/bundle?${SECRET}`;
  const parts = [0, 4, 8].map((startByte, index) => ({
    partNumber: index + 1,
    startByte,
    endByteExclusive: Math.min(startByte + 4, CONTENT.length),
    uploadUrl: `${address}&part=${index + 1}`,
  }));
  const events: string[] = [];
  const waits: number[] = [];
  const progress: BundleUploadProgress[] = [];
  // `wait` notes the delay and resolves at once. The length of `waits` is therefore the number of
  // pauses between attempts.
  const timing = { connectTimeoutMs: 20_000, idleTimeoutMs, wait: async (ms: number) => void waits.push(ms) };
  const common = {
    filePath,
    onProgress: (report: BundleUploadProgress) => void progress.push(report),
    onRecovered: () => void events.push("recovered"),
    onRetry: () => void events.push("retry"),
    timing,
  };
  return {
    ...{ addresses, events, filePath, progress, server, stored, timing, waits },
    sendParts: () =>
      uploadMultipartFileWithProgress({
        ...common,
        parts,
        totalBytes: CONTENT.length,
        onPartComplete: async ({ partNumber }) => void events.push(`part ${partNumber}`),
        // The `fresh` marker lets a test count requests made with a renewed URL, while `part`
        // still leads the server to the right queue.
        refreshPartUploadUrl: async (partNumber) => `${address}&fresh&part=${partNumber}`,
      }),
    sendWhole: () => uploadFileWithProgress({ ...common, uploadUrl: `${address}&part=0`, headers: { "x-own": "1" } }),
  };
}

/**
 * Answers without reading the body, so the client may still be sending when the status arrives.
 */
const status =
  (code: number, headers = {}): Answer =>
  (_, response) =>
    response.writeHead(code, headers).end("<Error>");
/**
 * Closes the connection without any response, which the client sees as a transport error rather
 * than a status.
 */
const hangUp: Answer = ({ socket }) => socket.destroy();
const keepSilent: Answer = () => {};

test("uploads a file in parts or whole, and each progress report adds up", async () => {
  const { events, progress, sendParts, sendWhole, stored } = await begin();
  expect(await sendParts()).toEqual([1, 2, 3].map((partNumber) => ({ partNumber, etag: `"etag-${partNumber}"` })));
  expect(await sendWhole()).toMatchObject({ ok: true, statusCode: 200 });
  // Parts are sent side by side and can arrive in any order, hence the sorting here and for the
  // events below.
  expect([...stored].sort()).toEqual([
    [0, CONTENT],
    [1, "0123"],
    [2, "4567"],
    [3, "89"],
  ]);
  expect(events.sort()).toEqual(["part 1", "part 2", "part 3"]);
  for (const { confirmedBytes, totalBytes, transferringBytes, uploadedBytes } of progress) {
    expect([uploadedBytes, totalBytes]).toEqual([confirmedBytes + transferringBytes, CONTENT.length]);
  }
  // The last report comes from `sendWhole`, which ran second and confirms all ten bytes at its
  // end.
  expect(progress.at(-1)).toMatchObject({ confirmedBytes: CONTENT.length });
});

// Each row holds the answers for part 2 and the events expected besides completed parts. A 403
// leads to a new URL without a retry event, while busy or broken connections are retried with the
// same URL.
test.each([
  ["an expired URL", [status(403)], ["recovered"]],
  ["a busy storage", [status(503), status(429)], ["retry", "retry", "recovered"]],
  ["a broken connection", [hangUp], ["retry", "recovered"]],
])("uploads a part despite %s", async (_name, answers, told) => {
  const { addresses, events, sendParts, stored, waits } = await begin({ 2: answers });
  await sendParts();
  expect(stored.get(2)).toBe("4567");
  expect(events.filter((event) => !event.startsWith("part"))).toEqual(told);
  expect(waits.length).toBe(told.filter((event) => event === "retry").length);
  // Only the row without a retry, the expired URL, may ask for a fresh one, and exactly once.
  expect(addresses.filter((address) => address.includes("fresh")).length).toBe(told.includes("retry") ? 0 : 1);
});

test("uploads a file through a proxy that rejects Expect: 100-continue", async () => {
  const { sendParts, server, stored, waits } = await begin();
  // With this listener Node no longer sends 100 Continue by itself and hands over only requests
  // that carry the Expect header. A request repeated without the header reaches the normal
  // handler.
  server.on("checkContinue", (_request, response) => response.writeHead(417).end());
  await sendParts();
  expect(stored.size).toBe(3);
  // Repeating the request without the header is not a retry, so it must not cost a pause.
  expect(waits).toEqual([]);
});

/**
 * Nine answers outlast the largest expected number of tries, six. With a shorter queue the server
 * would accept the part and hide a missing failure.
 */
const always = (answer: Answer) => Array.from({ length: 9 }, () => answer);
// `tries` counts requests for part 2: two for a 403 (the old and the renewed URL), one where
// repeating can't help, and six where the failure is temporary.
test.each<[name: string, answer: Answer, tries: number, error: object]>([
  ["rejects a new URL, too", status(403), 2, { statusCode: 403, message: expect.stringContaining("rejected") }],
  ["knows no such upload", status(404), 1, { message: expect.stringMatching(/status 404 \(Not Found\)\.$/) }],
  ["redirects", status(307, { location: "/elsewhere" }), 1, { statusCode: 307 }],
  [
    "gives no ETag",
    (request, response) => request.resume().on("end", () => response.end()),
    1,
    { message: "S3 multipart upload part did not return an ETag." },
  ],
  ["stays busy", status(503), 6, { desktopInitErrorReason: "http_503", retryable: true }],
  ["hangs up", hangUp, 6, { desktopInitErrorCode: "desktop_init_bundle_upload_interrupted", retryable: true }],
])("an upload fails when storage %s, and its error doesn't contain the URL", async (_name, answer, tries, expected) => {
  const { addresses, events, sendParts, waits } = await begin({ 2: always(answer) });
  const error = await sendParts().catch((error: unknown) => error);
  expect(error).toMatchObject(expected);
  // The cause is listed separately as well, so that its own fields are printed and not cut off by
  // the depth limit of `inspect`.
  expect(inspect([error, (error as Error).cause])).not.toContain(SECRET);
  expect(addresses.filter((address) => address.includes("part=2")).length).toBe(tries);
  expect(addresses).not.toContain("/elsewhere");
  expect(events).not.toContain("part 2");
  // The delay doubles with each failure and varies by a quarter. The third wait, index 2, lies
  // between 3000 and 5000 ms, and divided by 4 that is 750 to 1250. The extra 1 on either side
  // allows for rounding.
  waits.forEach((ms, index) => {
    expect(ms / 2 ** index).toBeGreaterThanOrEqual(749);
    expect(ms / 2 ** index).toBeLessThanOrEqual(1_251);
  });
});

test("a request without a response times out", async () => {
  const { addresses, sendWhole } = await begin({ 0: always(keepSilent) }, 50);
  // A whole-file upload passes on the last error as it is, so the timeout's own code is visible
  // here. Only part uploads turn it into an interruption.
  await expect(sendWhole()).rejects.toMatchObject({ code: "ETIMEDOUT", message: expect.stringContaining("timed out") });
  expect(addresses.length).toBe(6);
});

test("names a host that can't be reached, and the errors of its addresses", async () => {
  const { filePath, timing } = await begin();
  // Takes connections, and doesn't speak TLS.
  const silent = createTcpServer((socket) => void socket.resume());
  await new Promise<void>((resolve) => silent.listen(0, "127.0.0.1", resolve));
  const { port } = silent.address() as AddressInfo;
  const put = (uploadUrl: string, connectTimeoutMs = 20_000) =>
    putFileRange({ filePath, endByteExclusive: 10, uploadUrl, timing: { ...timing, connectTimeoutMs } });
  // The TCP connection succeeds but the TLS handshake never ends, so this shows that the connect
  // limit covers both.
  await expect(put(`https://127.0.0.1:${port}/?${SECRET}`, 50)).rejects.toMatchObject({
    code: "ETIMEDOUT",
    message: expect.stringMatching(/^Couldn't connect to 127.0.0.1 within 10 seconds. Check your network/),
  });
  // The callback runs once every connection has ended, so this also needs the client to have
  // dropped its socket. Afterwards the port refuses connections, which the next case relies on.
  await new Promise<unknown>((resolve) => silent.close(resolve));

  const addresses = ["127.0.0.1", "127.0.0.2"].map((address) => ({ address, family: 4 }));
  const answer = (_host: string, _options: object, callback: (error: null, found: object[]) => void) =>
    callback(null, addresses);
  // Two addresses for one host make Node try both and fail with an `AggregateError`, which a
  // single address wouldn't produce.
  const lookup = vi.spyOn(dns, "lookup").mockImplementation(answer as unknown as typeof dns.lookup);
  onTestFinished(() => lookup.mockRestore());
  await expect(put(`http://storage.example:${port}/?${SECRET}`)).rejects.toMatchObject({
    code: "ECONNREFUSED",
    desktopInitErrorCode: "desktop_init_bundle_upload_connect_failed",
    message: expect.stringMatching(
      /^Couldn't connect to storage.example: all 2 addresses failed \(2 ECONNREFUSED\). Check your network/,
    ),
  });
});

test("the first failure stops the other parts, whose errors aren't reported", async () => {
  // Parts 1 and 3 would stay silent for the 20-second idle limit, so a quick failure shows that
  // the 404 of part 2 ended them.
  const { addresses, progress, sendParts } = await begin({ 1: [keepSilent], 2: [status(404)], 3: always(keepSilent) });
  await expect(sendParts()).rejects.toThrow("404");
  expect(addresses.length).toBeLessThanOrEqual(3);
  // Bytes of the stopped parts are taken back in the last report.
  expect(progress.at(-1)).toMatchObject({ confirmedBytes: 0, transferringBytes: 0 });
});
