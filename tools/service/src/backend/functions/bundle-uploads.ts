import { randomUUID } from "node:crypto";
import {
  DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
  DESKTOP_INIT_UPLOAD_URL_TTL_SECONDS,
  evaluateDesktopInitBundleSize,
} from "@orvane/forgebay-core/init-contract/bundle";
import { isRecord } from "@orvane/forgebay-core/read-value";
import { type ExpectedRecord, isSha256, isSize, isText } from "../../find-mismatch.ts";
import type { Upload } from "../../model/model.ts";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  completeUpload,
  type FunctionArguments,
  requireArguments,
} from "../backend-function.ts";
import { STORAGE_PLACE } from "../expected-records.ts";
import { JOB_ARGUMENTS, requireInitJob, requireWaitingJob } from "../find-init-job.ts";

/** The way of a new machine's bundle into storage, in one piece or in parts. */
export const bundleUploadFunctions: BackendFunctions = {
  "projectInitJobsNode:createUploadSessionForViewer": action((context, args) => {
    const { encryptedSizeBytes, ciphertextSha256, bundleSizeSummary } = args as unknown as UploadRequest;
    requireArguments(args, {
      ...JOB_ARGUMENTS,
      encryptedSizeBytes: isSize,
      ciphertextSha256: isSha256,
      // Encryption adds no byte to the compressed bundle.
      bundleSizeSummary: { uncompressedSizeBytes: isSize, tarGzipSizeBytes: encryptedSizeBytes, categories: isRecord },
    });
    const { jobId, ownerId } = requireWaitingJob(context, args);
    const { uncompressedSizeBytes, categories } = bundleSizeSummary;
    const { reasons } = evaluateDesktopInitBundleSize({ uncompressedSizeBytes, encryptedSizeBytes });
    if (reasons.length > 0) throw new BackendError(`The bundle is too large: ${reasons.join(", ")}.`);

    const expiresAt = findExpiry(context);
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

  "projectInitJobsNode:refreshMultipartUploadPartsForViewer": action((context, args) => {
    const upload = requireMultipartUpload(context, args, { partNumbers: Array.isArray });
    const wanted = args.partNumbers as unknown[];
    const expiresAt = findExpiry(context);
    const parts = context.storage.sign(upload, expiresAt).filter(({ partNumber }) => wanted.includes(partNumber));
    if (parts.length !== wanted.length) throw new BackendError("The upload has no such parts.");
    return { parts: parts.map(({ partNumber, uploadUrl }) => ({ partNumber, uploadUrl })), expiresAt };
  }),

  "projectInitJobsNode:listMultipartUploadedPartsForViewer": action((context, args) => ({
    parts: context.storage.listParts(requireMultipartUpload(context, args)),
  })),

  "projectInitJobsNode:completeMultipartUploadForViewer": action(async (context, args) => {
    await completeUpload(context, requireMultipartUpload(context, args, { parts: Array.isArray }), args.parts);
    return { ok: true };
  }),

  "projectInitJobsNode:abortMultipartUploadForViewer": action((context, args) => {
    const upload = requireMultipartUpload(context, args);
    requireWaitingJob(context, args);
    context.storage.remove(upload);
    return { ok: true };
  }),
};

interface UploadRequest {
  encryptedSizeBytes: number;
  ciphertextSha256: string;
  bundleSizeSummary: { uncompressedSizeBytes: number; categories: unknown };
}

function requireMultipartUpload(context: CallContext, args: FunctionArguments, more: ExpectedRecord = {}): Upload {
  requireArguments(args, { ...JOB_ARGUMENTS, sessionId: isText, uploadId: isText, ...more });
  const { jobId } = requireInitJob(context, args);
  const upload = context.model.uploads.find(
    ({ uploadId, sessionId, partSizeBytes, bundle }) =>
      uploadId === args.uploadId && sessionId === args.sessionId && partSizeBytes !== null && bundle?.jobId === jobId,
  );
  if (!upload) throw new BackendError("This upload no longer exists.");
  return upload;
}

function findExpiry({ now }: CallContext): string {
  return new Date(now + DESKTOP_INIT_UPLOAD_URL_TTL_SECONDS * 1_000).toISOString();
}
