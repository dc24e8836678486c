/*
 * Hands out signed addresses for uploads to object storage, for the encrypted bundles of init jobs
 * and for files passed between people and agents. Each function first requires a signed-in viewer.
 * A size above the storage's part size starts a multipart upload, and anything else gets a single
 * address. With multipart, the upload id from the first call is what later calls use to renew
 * addresses, list parts, complete or abort.
 */
import { randomUUID } from "node:crypto";
import type { UploadedPart } from "../../storage/object-storage.ts";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  type FunctionArguments,
  requireViewer,
  textArgument,
} from "../backend-function.ts";

/**
 * Four hours, or 14,400,000 milliseconds.
 */
const ADDRESS_LIFETIME_MS = 4 * 3_600_000;

/** Ways into object storage: for the bundles of new machines, and for files that people and agents hand over. */
export const uploadFunctions: BackendFunctions = {
  "projectInitJobsNode:createUploadSessionForViewer": action((context, args) => {
    requireViewer(context);
    // The random last part gives every session its own key, so a second session for the same job
    // does not write to the first one's object.
    const objectKey = `init/${textArgument(args, "jobId")}/${randomUUID()}`;
    const session = {
      sessionId: randomUUID(),
      environment: "practice",
      bucket: "orvane-practice",
      region: "local",
      objectKey,
      expiresAt: expiry(context),
    };
    const size = sizeArgument(args, "encryptedSizeBytes");
    // A bundle of exactly the part size still goes in one piece. Beyond that, the fields of the
    // started multipart upload are returned next to the strategy's kind.
    if (size > context.storage.partSizeBytes) {
      return { ...session, uploadStrategy: { kind: "multipart", ...context.storage.startMultipart(objectKey, size) } };
    }
    const requiredHeaders = { "content-type": "application/octet-stream" };
    return {
      ...session,
      uploadUrl: context.storage.signPut(objectKey),
      requiredHeaders,
      uploadStrategy: { kind: "single_put" },
    };
  }),

  "projectInitJobsNode:refreshMultipartUploadPartsForViewer": action((context, args) => {
    requireViewer(context);
    const parts = context.storage.signParts(textArgument(args, "uploadId"), args.partNumbers as number[]);
    // The expiry is counted anew from this call, not from the creation of the session.
    return { parts, expiresAt: expiry(context) };
  }),

  "projectInitJobsNode:listMultipartUploadedPartsForViewer": action((context, args) => {
    requireViewer(context);
    return { parts: context.storage.listParts(textArgument(args, "uploadId")) };
  }),

  "projectInitJobsNode:completeMultipartUploadForViewer": action((context, args) => {
    requireViewer(context);
    completeParts(context, textArgument(args, "uploadId"), args.parts);
    return { ok: true };
  }),

  "projectInitJobsNode:abortMultipartUploadForViewer": action((context, args) => {
    requireViewer(context);
    context.storage.abortMultipart(textArgument(args, "uploadId"));
    return { ok: true };
  }),

  "desktopObjectTransfersNode:createUploadSessionForViewer": action((context, args) => {
    requireViewer(context);
    const sizeBytes = sizeArgument(args, "sizeBytes");
    const key = `transfers/${randomUUID()}`;
    // The same size rule as for bundles. The null stands for a single put and decides the id, the
    // strategy and which of the two upload fields is filled.
    const multipart = sizeBytes > context.storage.partSizeBytes ? context.storage.startMultipart(key, sizeBytes) : null;
    return {
      // The id leads back to the upload when the transfer is completed.
      transferId: multipart?.uploadId ?? randomUUID(),
      sizeBytes,
      contentType: args.contentType ?? null,
      uploadStrategy: multipart ? "multipart" : "single_put",
      singlePutUpload: multipart ? null : { uploadUrl: context.storage.signPut(key) },
      multipartUpload: multipart,
    };
  }),

  "desktopObjectTransfersNode:completeUploadForViewer": action((context, args) => {
    requireViewer(context);
    const transferId = textArgument(args, "transferId");
    // Only for multipart is the transfer id also an upload id. For a single put it is a fresh
    // random id, and there are no parts to join.
    if (args.uploadStrategy === "multipart") completeParts(context, transferId, args.completedParts);
    return { transferId, status: "uploaded" };
  }),

  "desktopObjectTransfersNode:failTransferForViewer": action((context, args) => {
    requireViewer(context);
    context.storage.abortMultipart(textArgument(args, "transferId"));
    return { status: "failed" };
  }),
};

/**
 * Storage reports an incomplete upload through its return value. This turns it into an error for
 * the client, so callers can answer with success as soon as it returns.
 */
function completeParts({ storage }: CallContext, uploadId: string, parts: unknown): void {
  if (!storage.completeMultipart(uploadId, parts as UploadedPart[]))
    throw new BackendError("The upload is incomplete.");
}

function sizeArgument(args: FunctionArguments, name: string): number {
  const value = args[name];
  // Refuses strings, fractions, NaN and integers too large to be exact, then zero and negative
  // numbers. The smallest accepted size is 1, so the comparisons with the part size always work on
  // a whole positive number.
  if (!Number.isSafeInteger(value) || (value as number) <= 0)
    throw new BackendError(`Argument "${name}" must be a size.`);
  return value as number;
}

/**
 * Counts from the call's own time instead of reading the system clock, and returns an ISO string
 * in UTC.
 */
function expiry({ now }: CallContext): string {
  return new Date(now + ADDRESS_LIFETIME_MS).toISOString();
}
