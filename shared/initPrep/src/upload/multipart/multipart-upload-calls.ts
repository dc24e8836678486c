/*
 * Makes the service calls that deal with single parts: fetching new upload URLs and listing what
 * has arrived. Both name the upload by the ids in its manifest. New URLs go only to the caller,
 * while the state gets just their expiry.
 */
import { isRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { CompletedMultipartPart } from "../../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../../state/upload-manifest.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import { mergeCompletedMultipartParts, normalizeMultipartPartNumberForLocal } from "../transport/multipart-parts.ts";

/** The ids by which the service knows a multipart upload. */
export function buildMultipartUploadRequest({ jobId, object }: DesktopInitUploadManifest) {
  // Both ids are checked before a request is built, so a manifest of an upload without multipart
  // isn't accepted here.
  const sessionId = readText(object.uploadSessionId);
  if (!sessionId) throw new Error("Desktop init multipart upload session id is missing.");
  const uploadId = readText(object.multipartUploadId);
  if (!uploadId) throw new Error("Desktop init multipart upload id is missing.");
  return { jobId, sessionId, uploadId };
}

/** Requests new upload URLs for these parts. Returns them by part number. */
export async function refreshMultipartUploadPartUrls(
  { call, changeState }: Pick<BundleUpload, "call" | "changeState">,
  { manifest, partNumbers }: { manifest: DesktopInitUploadManifest; partNumbers: readonly number[] },
): Promise<ReadonlyMap<number, string>> {
  const request = { ...buildMultipartUploadRequest(manifest), partNumbers };
  const { expiresAt, parts } = readRecord(await call("refreshDesktopInitMultipartUploadParts", request));
  const urls = new Map<number, string>();
  // An answer without a list leaves the map empty, and entries that aren't records are skipped.
  // The check after the loop notices if a requested part is missing because of that.
  for (const part of Array.isArray(parts) ? parts.filter(isRecord) : []) {
    const uploadUrl = readText(part.uploadUrl);
    if (!uploadUrl) throw new Error("Desktop init refreshed multipart upload URL missing.");
    urls.set(normalizeMultipartPartNumberForLocal(part.partNumber), uploadUrl);
  }
  // Callers read the map without checking for undefined, so each requested number must be present.
  // If parts 2 and 5 were requested and only 2 came back, this throws.
  if (!partNumbers.every((partNumber) => urls.has(partNumber))) {
    throw new Error("Desktop init refreshed multipart upload URLs were incomplete.");
  }
  // Comes after the check, so an incomplete answer leaves the recorded expiry alone.
  await changeState(({ upload }) => {
    if (upload.multipartUpload) upload.multipartUpload.expiresAt = readText(expiresAt);
  });
  return urls;
}

/** Asks the service which parts have been uploaded. */
export async function listRemoteMultipartCompletedParts(
  { call }: Pick<BundleUpload, "call">,
  manifest: DesktopInitUploadManifest,
): Promise<CompletedMultipartPart[]> {
  const answer = await call("listDesktopInitMultipartUploadedParts", buildMultipartUploadRequest(manifest));
  return mergeCompletedMultipartParts(readRecord(answer).parts);
}
