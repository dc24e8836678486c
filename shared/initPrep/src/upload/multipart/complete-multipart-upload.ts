import type { DesktopLocalPrepSnapshot } from "../../state/local-prep-snapshot.ts";
import type { CompletedMultipartPart } from "../../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../../state/upload-manifest.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import { commitCompleteUpload } from "../commit-upload.ts";
import { buildMultipartUploadRequest } from "./multipart-upload-calls.ts";

/** Has storage make one object of the parts, and the service take it over. */
export async function completeAndCommitMultipartUpload(
  upload: BundleUpload,
  { completedParts, manifest }: { completedParts: CompletedMultipartPart[]; manifest: DesktopInitUploadManifest },
): Promise<DesktopLocalPrepSnapshot> {
  const request = { ...buildMultipartUploadRequest(manifest), parts: completedParts };
  await upload.call("completeDesktopInitMultipartUpload", request);
  const object = { ...manifest.object, completedPartCount: completedParts.length };
  return commitCompleteUpload(upload, { completedParts, manifest: { ...manifest, object } });
}
