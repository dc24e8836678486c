import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { type FileHandle, mkdir, open, rm, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { cutFileName, LONGEST_FILE_NAME_BYTES } from "@orvane/forgebay-core/cut-file-name";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { withTimeout } from "@orvane/forgebay-core/time-limit";
import type { PlatformNet } from "../platform/net.ts";
import { normalizeDesktopDownloadUrl } from "./download-url.ts";

const REDIRECTED = "Desktop download redirected unexpectedly.";
const LONGEST_EXTENSION_BYTES = 32;
const SILENCE_MS = 60_000;
const SILENT = "Desktop download failed: the server says no more.";
const unfinished = new Set<string>();
// Deletes unfinished downloads when the client exits: a partial file would look complete.
process.on("exit", () => {
  for (const path of unfinished) rmSync(path, { force: true });
});

/** Saves a file that the web application offers, under a free name in the Downloads folder. Returns the new path. */
export async function downloadDesktopUrlToFile({
  allowedOrigin,
  downloadsDir,
  fetch,
  fileName,
  url,
}: {
  allowedOrigin: string;
  downloadsDir: string;
  /** Uses the pages' network stack, so that downloads work wherever pages load, also through a company's proxy. */
  fetch: PlatformNet["fetch"];
  fileName: string;
  url: string;
}): Promise<string> {
  const folder = downloadsDir.trim();
  if (!folder) throw new Error("Desktop downloads path is unavailable.");
  const name = normalizeDesktopDownloadFileName(fileName);
  const source = normalizeDesktopDownloadUrl({ allowedOrigin, url });
  await mkdir(folder, { recursive: true });

  const { file, path } = await claimFreeName(folder, name);
  unfinished.add(path);
  try {
    try {
      await writeFile(file, await requestBody(source, fetch));
    } finally {
      await file.close();
    }
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw explainNetworkError(error);
  } finally {
    unfinished.delete(path);
  }
  return path;
}

/** Invisible characters. Those for text direction can make a program's name seem to end in ".jpg". */
const MISLEADING = /[\p{Cc}\p{Bidi_Control}]/gu;

/** The last part of a path with slashes or backslashes, without misleading characters. */
export function normalizeDesktopDownloadFileName(value: string): string {
  if (!value.trim()) throw new Error("Desktop download filename is required.");
  const name = value
    .trim()
    .split(/[/\\]+/)
    .filter(Boolean)
    .at(-1);
  if (!name || name === "." || name === "..") throw new Error("Desktop download filename is invalid.");
  return name.replace(MISLEADING, "_");
}

/** Creates the file at once, so that two downloads of one name never share it. */
async function claimFreeName(folder: string, name: string): Promise<{ file: FileHandle; path: string }> {
  const dotted = extname(name);
  // A long text after the last dot is part of a sentence, not an extension.
  const extension = Buffer.byteLength(dotted) > LONGEST_EXTENSION_BYTES ? "" : dotted;
  const base = name.slice(0, name.length - extension.length);
  for (let count = 0; ; count += 1) {
    const end = count === 0 ? extension : ` (${count})${extension}`;
    const path = join(folder, cutFileName(base, LONGEST_FILE_NAME_BYTES - Buffer.byteLength(end)) + end);
    try {
      return { file: await open(path, "wx"), path };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}

function explainNetworkError(error: unknown): unknown {
  const reason = errorMessage(error);
  if (reason === "Redirect was cancelled") return new Error(REDIRECTED, { cause: error });
  return reason.startsWith("net::") ? new Error(`Desktop download failed: ${reason}.`, { cause: error }) : error;
}

async function requestBody(url: string, fetch: PlatformNet["fetch"]): Promise<AsyncIterable<Uint8Array>> {
  const answer = fetch(url, { credentials: "omit", redirect: "manual" });
  const response = await withTimeout(answer, SILENCE_MS, SILENT).catch((error: unknown) => {
    answer.then(({ body }) => body?.cancel()).catch(() => {});
    throw error;
  });
  const { origin, pathname } = new URL(url);
  console.info("[desktop-download]", "response", {
    requestId: randomUUID(),
    requestUrl: `${origin}${pathname}`,
    status: response.status,
  });
  if (response.ok && response.body) return readUntilSilent(response.body.getReader());
  await response.body?.cancel();
  if (response.ok) throw new Error("Desktop download response body is unavailable.");
  if (response.status >= 300 && response.status < 400) throw new Error(REDIRECTED);
  throw new Error(`Desktop download failed with status ${response.status}.`);
}

async function* readUntilSilent(body: ReadableStreamDefaultReader<Uint8Array>): AsyncGenerator<Uint8Array> {
  try {
    for (;;) {
      const { done, value } = await withTimeout(body.read(), SILENCE_MS, SILENT);
      if (done) return;
      yield value;
    }
  } finally {
    body.cancel().catch(() => {});
  }
}
