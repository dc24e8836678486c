/*
 * Finishes a multipart upload whose parts have all arrived. Usually storage joins the parts first
 * and the commit follows; if they were joined before, only the commit is left. Either way, the
 * committed manifest states the number of parts.
 */
import type { DesktopLocalPrepSnapshot } from "../../state/local-prep-snapshot.ts";
import type { CompletedMultipartPart } from "../../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../../state/upload-manifest.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import { commitCompleteUpload, commitStoredBundle } from "../commit-upload.ts";
import { buildMultipartUploadRequest } from "./multipart-upload-calls.ts";

interface SentParts {
  completedParts: CompletedMultipartPart[];
  manifest: DesktopInitUploadManifest;
}

/** Has storage join the parts into one object, then commits that. */
export async function completeAndCommitMultipartUpload(
  upload: BundleUpload,
  sent: SentParts,
): Promise<DesktopLocalPrepSnapshot> {
  const { completedParts: parts, manifest } = sent;
  // If this throws, `commitCompleteUpload` doesn't run, so the upload isn't marked as uploaded.
  await upload.call("completeDesktopInitMultipartUpload", { ...buildMultipartUploadRequest(manifest), parts });
  return commitCompleteUpload(upload, { completedParts: parts, manifest: describeObject(sent) });
}

/** Only commits: storage has joined the parts already, but its answer was lost. */
export function commitCompletedMultipartUpload(
  upload: BundleUpload,
  sent: SentParts,
): Promise<DesktopLocalPrepSnapshot> {
  return commitStoredBundle(upload, describeObject(sent));
}

function describeObject({ completedParts, manifest }: SentParts): DesktopInitUploadManifest {
  // Copies both levels, so the caller's manifest stays unchanged. With 7 completed parts, the copy
  // has a `completedPartCount` of 7.
  return { ...manifest, object: { ...manifest.object, completedPartCount: completedParts.length } };
}
