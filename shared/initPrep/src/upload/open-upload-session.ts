/*
 * Turns a packed bundle into an upload that a later run can pick up again. The size and hash of
 * the ciphertext go to the service, whose answer is read into a session; session, bundle and
 * packing result then make up the manifest. The data key goes to a file of its own and the rest
 * into the state, while the caller gets manifest and session to send the bundle with.
 */
import type { PreparedBundleRecord } from "../state/prepared-bundle.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";
import { createUploadState } from "../state/upload-progress.ts";
import type { BundleUpload } from "./bundle-upload.ts";
import { createUploadManifest } from "./create-upload-manifest.ts";
import { buildMultipartUploadRequest } from "./multipart/multipart-upload-calls.ts";
import { UPLOADING_PARTS_MESSAGE } from "./multipart/upload-missing-multipart-parts.ts";
import type { PackedBundle } from "./packing/pack-bundle.ts";
import { writePendingDataKey } from "./pending-data-key.ts";
import { UPLOADING_MESSAGE } from "./send-new-bundle.ts";
import { createMultipartUploadState, type DesktopInitUploadSession, readUploadSession } from "./upload-session.ts";

/** Asks where to upload the bundle, and stores all that a later run needs to resume the upload: the key first. */
export async function openUploadSession(
  { call, changeState, project, repo }: BundleUpload,
  { bundle, jobId, packed }: { bundle: PreparedBundleRecord; jobId: string; packed: PackedBundle },
): Promise<{ manifest: DesktopInitUploadManifest; session: DesktopInitUploadSession }> {
  const { categories, uncompressedSizeBytes } = bundle;
  const { ciphertextSha256, dataKey, encryptedSizeBytes } = packed;
  // The encrypted size also serves as `tarGzipSizeBytes`: GCM ciphertext is exactly as long as the
  // archive it was made from.
  const answer = await call("createDesktopInitUploadSession", {
    jobId,
    encryptedSizeBytes,
    ciphertextSha256,
    bundleSizeSummary: { uncompressedSizeBytes, tarGzipSizeBytes: encryptedSizeBytes, categories: categories ?? {} },
  });
  const session = readUploadSession(answer, encryptedSizeBytes);
  const manifest = createUploadManifest({ bundle, jobId, packed, repo, session });
  // Throws if an id is missing. If this manifest were stored, later attempts would resume an upload that can't end.
  if (session.uploadStrategy.kind === "multipart") buildMultipartUploadRequest(manifest);
  // Were the state stored first and the run then killed, the state would hold a manifest whose key
  // is in no file.
  await writePendingDataKey(project, { dataKey, manifest });
  await changeState((state) => {
    state.bundle = bundle;
    // Replaces the whole record, so that nothing of an earlier upload stays beside the new
    // manifest.
    state.upload = {
      ...createUploadState(),
      status: "uploading",
      sessionId: session.sessionId,
      manifest,
      multipartUpload: createMultipartUploadState(session),
      totalBytes: encryptedSizeBytes,
    };
    state.currentMessage = session.uploadStrategy.kind === "multipart" ? UPLOADING_PARTS_MESSAGE : UPLOADING_MESSAGE;
  });
  return { manifest, session };
}
