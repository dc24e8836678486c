import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { type FileHandle, mkdir, open, rm, writeFile } from "node:fs/promises";
import { extname, join } from "node:path";
import { cutFileName, LONGEST_FILE_NAME_BYTES } from "@orvane/forgebay-core/cut-file-name";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";
import { normalizeDesktopDownloadUrl } from "./download-url.ts";

const LONGEST_EXTENSION_BYTES = 32;
const unfinished = new Set<string>();
// What is there of a file when the client ends would pass for the whole.
process.on("exit", () => {
  for (const path of unfinished) rmSync(path, { force: true });
});

/** Saves a file that the web application offers under a free name in the Downloads folder. Answers its path. */
export async function downloadDesktopUrlToFile({
  allowedOrigin,
  downloadsDir,
  fetch = fetchWithSystemTrust,
  fileName,
  url,
}: {
  allowedOrigin: string;
  downloadsDir: string;
  fetch?: typeof fetchWithSystemTrust;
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

/** The last part of a path as any operating system writes it. */
export function normalizeDesktopDownloadFileName(value: string): string {
  if (!value.trim()) throw new Error("Desktop download filename is required.");
  const name = value
    .trim()
    .split(/[/\\]+/)
    .filter(Boolean)
    .at(-1);
  if (!name || name === "." || name === "..") throw new Error("Desktop download filename is invalid.");
  return name;
}

/** Creates the file at once, so that two downloads of one name never share it. */
async function claimFreeName(folder: string, name: string): Promise<{ file: FileHandle; path: string }> {
  const dotted = extname(name);
  // What follows the last dot can also be most of a sentence.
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

/** Fetch says no more than "fetch failed" or "terminated"; what happened is in the cause. */
function explainNetworkError(error: unknown): unknown {
  const cause = error instanceof TypeError ? (error.cause as NodeJS.ErrnoException | undefined) : undefined;
  const reason = cause?.message || cause?.code;
  return reason ? new Error(`Desktop download failed: ${reason}.`, { cause: error }) : error;
}

async function requestBody(url: string, fetch: typeof fetchWithSystemTrust): Promise<ReadableStream<Uint8Array>> {
  const response = await fetch(url, { redirect: "manual" });
  const { origin, pathname } = new URL(url);
  console.info("[desktop-download]", "response", {
    requestId: randomUUID(),
    requestUrl: `${origin}${pathname}`,
    status: response.status,
  });
  if (response.ok && response.body) return response.body;
  await response.body?.cancel();
  if (response.ok) throw new Error("Desktop download response body is unavailable.");
  if (response.status >= 300 && response.status < 400) throw new Error("Desktop download redirected unexpectedly.");
  throw new Error(`Desktop download failed with status ${response.status}.`);
}
