/*
 * Opens, signs, lists, completes and aborts the uploads that bring a setup's encrypted bundle into
 * object storage. A session starts with checks of the announced sizes and of the job, and then
 * ties a new upload to that job. The client gets signed addresses to send the bytes to, either one
 * or one for each part. Later multipart calls find the same upload through requireMultipartUpload,
 * and a client finishes by listing the stored parts and passing that list to the completion call.
 */
import { randomUUID } from "node:crypto";
import {
  DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
  DESKTOP_INIT_UPLOAD_URL_TTL_SECONDS,
  evaluateDesktopInitBundleSize,
} from "@orvane/forgebay-core/init-contract/bundle";
import { isFilledText, isRecord } from "@orvane/forgebay-core/read-value";
import { isSha256, isSize } from "../../find-mismatch.ts";
import type { Upload } from "../../model/model.ts";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  completeUpload,
  type FunctionArguments,
} from "../backend-function.ts";
import { STORAGE_PLACE } from "../expected-records.ts";
import { JOB_ARGUMENTS, requireInitJob, requireWaitingJob } from "../find-init-job.ts";

const NEW_BUNDLE = {
  ...JOB_ARGUMENTS,
  encryptedSizeBytes: isSize,
  ciphertextSha256: isSha256,
  bundleSizeSummary: { uncompressedSizeBytes: isSize, tarGzipSizeBytes: isSize, categories: isRecord },
};
const MULTIPART_UPLOAD = { ...JOB_ARGUMENTS, sessionId: isFilledText, uploadId: isFilledText };

/** Uploads of new machines' bundles, in one piece or in parts. */
export const bundleUploadFunctions: BackendFunctions = {
  "projectInitJobsNode:createUploadSessionForViewer": action(NEW_BUNDLE, (context, args) => {
    const { encryptedSizeBytes, ciphertextSha256 } = args;
    const { categories, tarGzipSizeBytes, uncompressedSizeBytes } = args.bundleSizeSummary;
    // Encryption adds no byte to the compressed bundle.
    if (tarGzipSizeBytes !== encryptedSizeBytes) throw new BackendError("The bundle's sizes contradict each other.");
    const { jobId, ownerId } = requireWaitingJob(context, args);
    // An empty list of reasons means that the bundle fits. The check comes before the upload is
    // opened, so a refused bundle leaves no session behind.
    const { reasons } = evaluateDesktopInitBundleSize({ uncompressedSizeBytes, encryptedSizeBytes });
    if (reasons.length > 0) throw new BackendError(`The bundle is too large: ${reasons.join(", ")}.`);

    const expiresAt = findExpiry(context);
    // Records the announced size and hash, so that what arrives can be held against them. The
    // random part of the key gives a second session for the same job an object of its own.
    const upload = context.storage.open({
      sessionId: `session_${randomUUID()}`,
      ownerId,
      objectKey: `init/${jobId}/${randomUUID()}`,
      sizeBytes: encryptedSizeBytes,
      sha256: ciphertextSha256,
      contentType: DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
      expiresAt,
      bundle: { jobId, uncompressedSizeBytes, categories },
    });
    const { sessionId, uploadId, objectKey, partSizeBytes, contentType } = upload;
    const session = { sessionId, ...STORAGE_PLACE, objectKey, expiresAt };
    const parts = context.storage.sign(upload, expiresAt);
    // Null means that the bundle goes in one piece. Signing then yields a single entry, which the
    // answer below takes as its address.
    if (partSizeBytes !== null) {
      return { ...session, uploadStrategy: { kind: "multipart", uploadId, partSizeBytes, parts } };
    }
    return {
      ...session,
      uploadUrl: parts[0]!.uploadUrl,
      requiredHeaders: { "content-type": contentType },
      uploadStrategy: { kind: "single_put" },
    };
  }),

  "projectInitJobsNode:refreshMultipartUploadPartsForViewer": action(
    { ...MULTIPART_UPLOAD, partNumbers: Array.isArray },
    (context, args) => {
      const upload = requireMultipartUpload(context, args);
      const wanted = args.partNumbers;
      const expiresAt = findExpiry(context);
      // Signs all parts again and keeps those asked for, in the order of signing and not of the
      // request.
      const parts = context.storage.sign(upload, expiresAt).filter(({ partNumber }) => wanted.includes(partNumber));
      // An unknown or repeated number makes the counts differ: [2, 2] matches one part for two
      // numbers and is refused.
      if (parts.length !== wanted.length) throw new BackendError("The upload has no such parts.");
      return { parts: parts.map(({ partNumber, uploadUrl }) => ({ partNumber, uploadUrl })), expiresAt };
    },
  ),

  "projectInitJobsNode:listMultipartUploadedPartsForViewer": action(MULTIPART_UPLOAD, (context, args) => {
    const upload = requireMultipartUpload(context, args);
    // Like real object storage, which forgets the parts once it has joined them.
    if (upload.isComplete) throw new BackendError("This upload no longer exists.");
    return { parts: context.storage.listParts(upload) };
  }),

  "projectInitJobsNode:completeMultipartUploadForViewer": action(
    { ...MULTIPART_UPLOAD, parts: Array.isArray },
    async (context, args) => {
      // Awaited so that a failed completion rejects the call before it can answer ok.
      await completeUpload(context, requireMultipartUpload(context, args), args.parts);
      return { ok: true };
    },
  ),

  "projectInitJobsNode:abortMultipartUploadForViewer": action(MULTIPART_UPLOAD, (context, args) => {
    const upload = requireMultipartUpload(context, args);
    // The other multipart calls need just an existing job. Removal also needs one that still
    // waits, since a job past its commit depends on the stored bundle.
    requireWaitingJob(context, args);
    context.storage.remove(upload);
    return { ok: true };
  }),
};

/**
 * Ownership is checked through the job, and the upload must then match the job, the session and
 * the upload id together. Uploads in one piece have no part size and never match.
 */
function requireMultipartUpload(context: CallContext, args: FunctionArguments): Upload {
  const { jobId } = requireInitJob(context, args);
  const upload = context.model.uploads.find(
    ({ uploadId, sessionId, partSizeBytes, bundle }) =>
      uploadId === args.uploadId && sessionId === args.sessionId && partSizeBytes !== null && bundle?.jobId === jobId,
  );
  if (!upload) throw new BackendError("This upload no longer exists.");
  return upload;
}

function findExpiry({ now }: CallContext): string {
  // The lifetime is in seconds and now is in milliseconds, hence the factor of 1,000.
  return new Date(now + DESKTOP_INIT_UPLOAD_URL_TTL_SECONDS * 1_000).toISOString();
}
