/*
 * Decides whether an interrupted multipart upload can go on, and takes it through to the commit.
 * The stored manifest, the multipart state and the encrypted file have to fit together, and the
 * service's job has to be the same one. After that, storage is asked for its parts, the missing
 * ones are sent, and the object is completed and committed. Stored data that doesn't fit makes the
 * check return false but makes the resume throw.
 */
import { stat } from "node:fs/promises";
import { isRecord, readText } from "@orvane/forgebay-core/read-value";
import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import type { RepoIdentity } from "../../project/repo-identity.ts";
import type { DesktopLocalPrepSnapshot } from "../../state/local-prep-snapshot.ts";
import type { DesktopLocalPrepState } from "../../state/local-prep-state.ts";
import type { MultipartUploadState } from "../../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../../state/upload-manifest.ts";
import type { UploadState } from "../../state/upload-progress.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import { assertUploadedManifestMatchesRepo, joinInitJob } from "../join-init-job.ts";
import { sha256File } from "../packing/encrypt-bundle.ts";
import { calculateCompletedMultipartBytes } from "../transport/multipart-parts.ts";
import { commitCompletedMultipartUpload, completeAndCommitMultipartUpload } from "./complete-multipart-upload.ts";
import { buildMissingMultipartUploadParts, uploadMissingMultipartParts } from "./upload-missing-multipart-parts.ts";

/** Whether an earlier run has left an unfinished multipart upload, and the encrypted file for it. */
export async function canResumeMultipartUpload({
  repo,
  state: { bundle, upload },
}: Pick<BundleUpload, "repo"> & { state: DesktopLocalPrepState }): Promise<boolean> {
  try {
    // Throws if the stored data is missing or doesn't fit. The catch turns this into false, just
    // as it does when the file can't be found.
    const { manifest } = assertMultipartUploadStateMatchesManifest({ repo, upload });
    const file = await stat(bundle?.encryptedPath ?? "");
    // Compares the file only by size, which is cheap. Its digest is checked later, before any
    // parts are sent.
    return (
      upload.status === "uploading" &&
      manifest.object.uploadSessionId === upload.sessionId &&
      file.size === manifest.encryptedSizeBytes
    );
  } catch {
    return false;
  }
}

/** Sends the parts that storage lacks. Null if the encrypted file has changed since the other parts were sent. */
export async function resumeMultipartBundleUpload(upload: BundleUpload): Promise<DesktopLocalPrepSnapshot | null> {
  const { bundle, upload: begun } = await upload.requireState();
  const { manifest, multipartUpload } = assertMultipartUploadStateMatchesManifest({ repo: upload.repo, upload: begun });
  const joined = await joinInitJob(upload, { manifest, currentMessage: "Resuming encrypted bundle upload." });
  if (joined) return joined;

  const encryptedPath = bundle?.encryptedPath ?? "";
  const { completedParts: knownParts, parts: allParts } = multipartUpload;
  const found = await buildMissingMultipartUploadParts(upload, { allParts, manifest }).catch((error: unknown) => {
    // Parts of 8, 8 and 4 MB make up a bundle of 20 MB: with all three recorded it is whole, with
    // the first two only 16 MB are there.
    const isWhole = calculateCompletedMultipartBytes(knownParts, allParts) === manifest.encryptedSizeBytes;
    // Both conditions are needed. A failed connection says nothing about what storage holds, and a
    // refusal while parts are missing leaves nothing that could be committed.
    if (!isWhole || !isServiceRefusal(error)) throw error;
    return null;
  });
  // All parts had arrived and can't be listed any more: storage has joined them already. Only the commit is left.
  if (!found) return commitCompletedMultipartUpload(upload, { completedParts: knownParts, manifest });
  const { completedParts, parts } = found;
  const hasRest = parts.length > 0;
  // Parts from two different files would join into an object that doesn't match the manifest's
  // digest. With nothing left to send, the file isn't read at all.
  if (hasRest && (await sha256File(encryptedPath, upload)) !== manifest.object.ciphertextSha256) return null;
  await upload.changeState((state) => {
    state.currentMessage = hasRest
      ? "Uploading remaining encrypted bundle parts."
      : "Completing encrypted bundle upload.";
  });
  const rest = { completedParts, encryptedPath, manifest, partsToUpload: parts };
  // Completing needs the full list of parts, not just those sent in this run.
  // `uploadMissingMultipartParts` returns that full list.
  return completeAndCommitMultipartUpload(upload, {
    completedParts: hasRest ? await uploadMissingMultipartParts(upload, rest) : completedParts,
    manifest,
  });
}

function assertMultipartUploadStateMatchesManifest({
  repo,
  upload: { manifest: storedManifest, multipartUpload },
}: {
  repo: RepoIdentity;
  upload: UploadState;
}): { manifest: DesktopInitUploadManifest; multipartUpload: MultipartUploadState } {
  const manifest = assertUploadedManifestMatchesRepo({ manifest: storedManifest, repo });
  if (!isRecord(multipartUpload)) throw new Error("Multipart upload recovery state is missing.");
  const { multipartUploadId, uploadSessionId } = manifest.object;
  // With different upload ids, the recorded parts could belong to another upload than the one the
  // manifest describes.
  if (multipartUploadId !== multipartUpload.uploadId || !readText(uploadSessionId)) {
    throw new Error("Multipart upload recovery state does not match the uploaded bundle manifest.");
  }
  // The resume filters these ranges to find the missing parts and adds them up to see whether all
  // have arrived.
  if (!Array.isArray(multipartUpload.parts)) throw new Error("Multipart upload part ranges are missing.");
  return { manifest, multipartUpload };
}
