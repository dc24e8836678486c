import { createHash } from "node:crypto";
import { createWriteStream, existsSync, renameSync, rmSync } from "node:fs";
import { rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";
import { compareSemver } from "@orvane/forgebay-core/compare-semver";
import { readAnswerText } from "@orvane/forgebay-core/read-answer-text";
import { fetchWithSystemTrust } from "@orvane/forgebay-core/system-trust";
import { type AppImageRelease, parseAppImageRelease } from "./appimage-release.ts";
import { UpdateError } from "./update-error.ts";

/** Several times the size of a release. Limits the download of a wrong file: the digest is only checked at the end. */
const LARGEST_RELEASE_BYTES = 1024 ** 3;
/** Ends a check that hangs: the next one can't begin while it runs. */
const CHECK_TIMEOUT_MS = 60_000;

export interface AppImageSelfUpdater {
  /** The newest release, or null if the running one is at least as new. */
  findUpdate(): Promise<AppImageRelease | null>;
  /** Saves the release beside the running AppImage. Fails if the file isn't exactly what was published. */
  download(release: AppImageRelease): Promise<void>;
  /**
   * Replaces the running AppImage with the downloaded release. Synchronous, because quitting can't wait. If the user
   * has deleted the running AppImage, returns false and installs nothing, unless `isWanted` is set.
   */
  install(options: { isWanted: boolean }): boolean;
}

export function createAppImageSelfUpdater({
  appImagePath,
  currentVersion,
  feedUrl,
}: {
  appImagePath: string;
  currentVersion: string;
  feedUrl: string;
}): AppImageSelfUpdater {
  // On the same disk, so that the exchange is one rename and never leaves half a file.
  const downloadPath = join(dirname(appImagePath), `.${basename(appImagePath)}.update`);
  let isDownloaded = false;
  return { findUpdate, download, install };

  async function findUpdate(): Promise<AppImageRelease | null> {
    const url = `${feedUrl}/${process.arch}.json`;
    // The digest in this file protects the download, even behind redirects. The file itself is protected only by this
    // server's name, so it must not be redirected.
    const answer = await request(url, { redirect: "manual", signal: AbortSignal.timeout(CHECK_TIMEOUT_MS) });
    const release = parseAppImageRelease(await readAnswerText(answer).catch(failUnreachable), url);
    return compareSemver(release.version, currentVersion) === 1 ? release : null;
  }

  async function download(release: AppImageRelease): Promise<void> {
    const { body } = await request(release.url);
    const hash = createHash("sha512");
    let size = 0;
    await rm(downloadPath, { force: true });
    try {
      await pipeline(
        Readable.fromWeb((body ?? new Blob().stream()) as ReadableStream<Uint8Array>),
        async function* (chunks) {
          for await (const chunk of chunks) {
            size += chunk.length;
            if (size > LARGEST_RELEASE_BYTES) throw new UpdateError("The update is too large.", "too_large");
            hash.update(chunk);
            yield chunk;
          }
        },
        createWriteStream(downloadPath, { flags: "wx", flush: true, mode: 0o755 }),
      );
      if (hash.digest("hex") !== release.sha512) {
        throw new UpdateError("The downloaded update was damaged and has been discarded.", "checksum_mismatch");
      }
    } catch (error) {
      await rm(downloadPath, { force: true });
      throw explainDownloadFailure(error, dirname(downloadPath));
    }
    isDownloaded = true;
  }

  function install({ isWanted }: { isWanted: boolean }): boolean {
    if (!isDownloaded) throw new UpdateError("There is no downloaded update to install.", "not_downloaded");
    if (!isWanted && !existsSync(appImagePath)) {
      rmSync(downloadPath, { force: true });
      return false;
    }
    // Keeps the file's name, even if it contains the old version: launchers, links and scripts use it.
    renameSync(downloadPath, appImagePath);
    return true;
  }
}

function explainDownloadFailure(cause: unknown, folder: string): UpdateError {
  if (cause instanceof UpdateError) return cause;
  // Only errors from writing the file have a `syscall`, errors from the network don't.
  const { code, syscall } = cause as NodeJS.ErrnoException;
  if (!syscall || !code) return new UpdateError("The download of the update broke off.", "broken_off", { cause });
  return new UpdateError(`Orvane needs room and write permission in ${folder} to update.`, code, { cause });
}

async function request(url: string, options?: Pick<RequestInit, "redirect" | "signal">): Promise<Response> {
  const response = await fetchWithSystemTrust(url, { ...options, cache: "no-store" }).catch(failUnreachable);
  if (response.ok) return response;
  await response.body?.cancel();
  throw new UpdateError(`The update server answered with status ${response.status}.`, `http_${response.status}`);
}

function failUnreachable(cause: unknown): never {
  throw new UpdateError("Orvane couldn't reach its update server.", "unreachable", { cause });
}
