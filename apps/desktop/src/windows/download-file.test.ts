/*
 * Downloads into a real temporary folder with a made-up server answer, and checks the saved name
 * and content, that failures leave nothing behind, and which addresses are accepted. `download`
 * fixes the origin, folder and address, so a test varies only the file name and the answer. The
 * folder is created before each test and removed after it. The last table calls
 * `normalizeDesktopDownloadUrl` directly and needs neither network nor disk.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { downloadDesktopUrlToFile } from "./download-file.ts";
import { normalizeDesktopDownloadUrl } from "./download-url.ts";

const backend = "https://backend.example";
const url = `${backend}/api/storage/abc`;
let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "downloads-"));
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/**
 * The default answer is a function because a response body can be read only once; two downloads
 * need a response each.
 */
const download = (fileName: string, answer: () => Response | Promise<Response> = () => new Response("data")) =>
  downloadDesktopUrlToFile({
    allowedOrigin: backend,
    downloadsDir: folder,
    // Being async, this turns an error thrown by `answer` into a rejected promise, which is how a
    // failed fetch reports it.
    fetch: async () => answer(),
    fileName,
    url,
  });

/** As long as a file name can be: 255 bytes. */
const LONG = `${"潮".repeat(84)}.md`;

// The number goes before the last extension, and `.env` counts as having none. `LONG` has 84
// characters of 3 bytes plus ".md", 255 bytes in all. As that name is taken, " (1).md" needs 7
// bytes and leaves 248, enough for 82 whole characters (246 bytes). In the last row the text after
// the dot is over 32 bytes, so it is cut like the rest of the name instead of being kept as an
// extension.
test.each([
  ["report.csv", "report (2).csv"],
  ["archive.tar.gz", "archive.tar (1).gz"],
  [".env", ".env (1)"],
  ["notes", "notes (1)"],
  ["/workspace/data/report.csv", "report (2).csv"],
  ["C:\\workspace\\new.csv", "new.csv"],
  ["holiday\u202egpj.\ncommand", "holiday_gpj._command"],
  [LONG, `${"潮".repeat(82)} (1).md`],
  [`Kap. ${LONG}`, `Kap. ${"潮".repeat(82)}.md`],
  [`Kap. ${"a".repeat(300)}`, `Kap. ${"a".repeat(250)}`],
])("%s is saved as %s and overwrites nothing", async (fileName, savedAs) => {
  const present = ["report.csv", "report (1).csv", "archive.tar.gz", ".env", "notes", LONG];
  for (const name of present) writeFileSync(join(folder, name), "old");
  const path = await download(fileName);
  expect([basename(path), readFileSync(path, "utf8")]).toEqual([savedAs, "data"]);
  expect(present.map((name) => readFileSync(join(folder, name), "utf8"))).toEqual(present.map(() => "old"));
});

test("two downloads of one name at once get a file each", async () => {
  // Both downloads try to create `a.txt`; the one that finds it existing moves on to the next
  // number. Which one wins is not fixed, so the names are sorted before they are compared.
  const paths = await Promise.all([download("a.txt"), download("a.txt")]);
  expect(paths.map((path) => basename(path)).sort()).toEqual(["a (1).txt", "a.txt"]);
});

test.each<[string, () => Response, string]>([
  [
    "a redirect",
    () => {
      // The text must match exactly, because `explainNetworkError` recognises a cancelled redirect
      // by its message.
      throw new Error("Redirect was cancelled");
    },
    "Desktop download redirected unexpectedly.",
  ],
  ["a refusal", () => new Response("no", { status: 403 }), "Desktop download failed with status 403."],
  ["no body", () => new Response(null), "Desktop download response body is unavailable."],
  [
    "a broken stream",
    () =>
      new Response(
        new ReadableStream({
          start: (controller) => controller.enqueue(new TextEncoder().encode("half")),
          // The error comes only when more data is asked for, after the first chunk was handed
          // over.
          pull: (controller) => controller.error(new Error("net::ERR_CONNECTION_RESET")),
        }),
      ),
    "Desktop download failed: net::ERR_CONNECTION_RESET.",
  ],
])("%s leaves no file behind", async (_name, answer, message) => {
  await expect(download("a.txt", answer)).rejects.toThrow(message);
  // The file is created before the request is sent, so an empty folder shows that the failed
  // download removed it.
  expect(readdirSync(folder)).toEqual([]);
});

test.each<[string, () => Response | Promise<Response>]>([
  ["answers", () => new Promise(() => {})],
  ["sends the rest", () => new Response(new ReadableStream({ start: (body) => body.enqueue(Buffer.from("half")) }))],
])("a download fails when the server never %s", async (_name, answer) => {
  // Only these two timers are faked, so file operations and streams go on as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const fail = vi.fn();
  download("a.txt", answer).catch(fail);
  // The time limit starts only after the folder and file are ready, so one advance could come too
  // early. Each retry moves the clock on by another minute.
  await vi.waitFor(() => {
    vi.advanceTimersByTime(60_000);
    expect(fail).toHaveBeenCalledWith(new Error("Desktop download failed: the server says no more."));
  });
  expect(readdirSync(folder)).toEqual([]);
});

test.each([
  ["   ", "Desktop download filename is required."],
  ["a/..", "Desktop download filename is invalid."],
  ["//", "Desktop download filename is invalid."],
])("the file name %j is refused", async (fileName, message) => {
  // All three names fail before anything is created: the first is blank, the second ends in "..",
  // and the third has no parts left after splitting.
  await expect(download(fileName)).rejects.toThrow(message);
});

const bucket = "https://media.orvane.s3.eu-west-1.amazonaws.com";
/**
 * Repeating "0a" 16 times gives the 32 hexadecimal digits that the path pattern demands.
 */
const media = `/media/v1/one/med_${"0a".repeat(16)}/file`;
const transfer = "/desktop-init/prod/desktop-transfers/owners/k57/transfers/dtransfer_a-B_1/payload";
const unsupported = "The download URL is not a supported file location.";
const notStorage = "Desktop download URL must target the configured Convex storage endpoint.";

// Null means that the address is accepted and returned unchanged. The refusal depends on the
// origin: a wrong path, a query or credentials on the backend give the storage message, while
// other origins give the general one.
test.each([
  [url, null],
  [`${url}/more`, notStorage],
  [`${url}?a=1`, notStorage],
  [url.replace("//", "//user:pass@"), notStorage],
  [`${bucket}${media}?X-Amz-Signature=1`, null],
  [`https://b.s3-us-east-1.amazonaws.com${transfer}`, null],
  [`${bucket}${transfer}/more`, unsupported],
  [`${bucket}${transfer.replace("prod", "test")}`, unsupported],
  [`${bucket}${media.replace("/file", "/preview")}`, unsupported],
  [`${bucket}:8443${media}`, unsupported],
  [`${bucket.replace("https", "http")}${media}`, unsupported],
  [`${bucket}.evil.example${media}`, unsupported],
  [`https://127.0.0.1${media}`, unsupported],
  ["storage", "Desktop download URL is invalid."],
  [" ", "Desktop download URL is required."],
])("only files of the backend and of the object storage can be downloaded: %s", (address, refusal) => {
  const normalize = () => normalizeDesktopDownloadUrl({ allowedOrigin: backend, url: address });
  if (refusal) expect(normalize).toThrow(refusal);
  else expect(normalize()).toBe(address);
});
