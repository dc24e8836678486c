/*
 * Carries a freshly encrypted bundle to storage and has the upload committed. The session's
 * strategy decides the path: a single request followed by the commit, or parts whose results are
 * collected and needed to complete the upload before its commit. Both paths report through the
 * same `BundleUpload` and end with the snapshot that the commit returns.
 */
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import { commitCompleteUpload } from "./commit-upload.ts";
import { completeAndCommitMultipartUpload } from "./multipart/complete-multipart-upload.ts";
import { refreshMultipartUploadPartUrls } from "./multipart/multipart-upload-calls.ts";
import { uploadMissingMultipartParts } from "./multipart/upload-missing-multipart-parts.ts";
import { uploadFileWithProgress } from "./transport/upload-file-with-progress.ts";
import { createProgressListener, createUploadRetryHandlers } from "./upload-progress-messages.ts";
import { type DesktopInitUploadSession, shouldRefreshMultipartUploadUrlsBeforeUpload } from "./upload-session.ts";

export const UPLOADING_MESSAGE = "Uploading encrypted bundle.";

/**
 * The three belong together: the session was opened for the size and hash of the file at
 * `encryptedPath`, and the manifest describes that same file.
 */
export interface NewBundle {
  encryptedPath: string;
  manifest: DesktopInitUploadManifest;
  session: DesktopInitUploadSession;
}

/** Sends an encrypted bundle as its session wants it: in one piece or in parts. */
export async function sendNewBundle(
  upload: BundleUpload,
  { encryptedPath, manifest, session }: NewBundle,
): Promise<DesktopLocalPrepSnapshot> {
  const { expiresAt, requiredHeaders, uploadStrategy, uploadUrl } = session;
  if (uploadStrategy.kind === "single_put") {
    await uploadFileWithProgress({
      filePath: encryptedPath,
      uploadUrl,
      headers: requiredHeaders,
      onProgress: createProgressListener(upload),
      ...createUploadRetryHandlers(upload, UPLOADING_MESSAGE),
      signal: upload.signal,
      timing: upload.timing,
    });
    return commitCompleteUpload(upload, { manifest });
  }

  let partsToUpload = uploadStrategy.parts;
  // Part URLs expire, so those close to their end are replaced before the first byte is sent.
  if (shouldRefreshMultipartUploadUrlsBeforeUpload(expiresAt)) {
    const partNumbers = partsToUpload.map(({ partNumber }) => partNumber);
    const urls = await refreshMultipartUploadPartUrls(upload, { manifest, partNumbers });
    // Swaps just the URL and keeps the part's other fields. The `!` relies on an answer for each
    // number that was asked for.
    partsToUpload = partsToUpload.map((part) => ({ ...part, uploadUrl: urls.get(part.partNumber)! }));
  }
  // A new session has nothing in storage yet, so the list of completed parts starts empty and all
  // parts are sent.
  const completedParts = await uploadMissingMultipartParts(upload, {
    ...{ completedParts: [], encryptedPath, manifest, partsToUpload },
  });
  return completeAndCommitMultipartUpload(upload, { completedParts, manifest });
}
