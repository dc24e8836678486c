/*
 * Lets a signed-in user open a file transfer, finish it or give it up. Opening creates an upload
 * in object storage and returns signed addresses for it; its session id serves as the transfer id.
 * The later calls look that id up among the model's uploads and accept it only for the user who
 * opened it. Whether a transfer is a single put or multipart is not stored separately but derived
 * from the upload's part size, which is null for a single put.
 */
import { randomUUID } from "node:crypto";
import {
  DESKTOP_OBJECT_TRANSFER_MAX_FILE_BYTES,
  DESKTOP_OBJECT_TRANSFER_UPLOAD_URL_TTL_SECONDS,
} from "@orvane/forgebay-core/desktop-object-transfers";
import { isFilledText } from "@orvane/forgebay-core/read-value";
import { isOneOf, isSha256, isSize, optional, orNull } from "../../find-mismatch.ts";
import type { Upload } from "../../model/model.ts";
import {
  action,
  BackendError,
  type BackendFunctions,
  type CallContext,
  completeUpload,
  type FunctionArguments,
  requireArguments,
  requireViewer,
} from "../backend-function.ts";

const NEW_TRANSFER = {
  contentType: orNull(isFilledText),
  fileName: isFilledText,
  purpose: isOneOf("computer_file_get", "thread_attachment"),
  sha256: isSha256,
  // The size limit is inclusive: a file of exactly the maximum size is accepted, and one byte more
  // is refused.
  sizeBytes: (value: unknown): value is number => isSize(value) && value <= DESKTOP_OBJECT_TRANSFER_MAX_FILE_BYTES,
};
const FINISHED_TRANSFER = {
  transferId: isFilledText,
  uploadStrategy: isOneOf("multipart", "single_put"),
  completedParts: optional(Array.isArray),
};

/** Files that people and agents hand over through object storage. */
export const objectTransferFunctions: BackendFunctions = {
  "desktopObjectTransfersNode:createUploadSessionForViewer": action(
    NEW_TRANSFER,
    (context, { contentType, fileName, sha256, sizeBytes }) => {
      const { id: ownerId } = requireViewer(context);
      // The lifetime is in seconds and the clock in milliseconds, hence the factor. The upload and
      // its signed addresses get the same expiry.
      const expiresAt = new Date(context.now + DESKTOP_OBJECT_TRANSFER_UPLOAD_URL_TTL_SECONDS * 1_000).toISOString();
      // The object key has its own random id, so it can't be derived from the transfer id that the
      // client sees. The null bundle marks the upload as a file transfer, which requireTransfer
      // relies on.
      const upload = context.storage.open({
        sessionId: `transfer_${randomUUID()}`,
        ownerId,
        fileName,
        objectKey: `transfers/${randomUUID()}`,
        sizeBytes,
        sha256,
        contentType: contentType || "application/octet-stream",
        expiresAt,
        bundle: null,
      });
      const { uploadId, partSizeBytes } = upload;
      // Without a part size, the first signed entry stands for the whole file, and its address is
      // all that a single put needs.
      const parts = context.storage.sign(upload, expiresAt);
      return {
        transferId: upload.sessionId,
        sizeBytes,
        contentType,
        uploadStrategy: findStrategy(upload),
        singlePutUpload: partSizeBytes === null ? { uploadUrl: parts[0]!.uploadUrl } : null,
        multipartUpload: partSizeBytes === null ? null : { uploadId, partSizeBytes, parts },
      };
    },
  ),

  "desktopObjectTransfersNode:completeUploadForViewer": action(FINISHED_TRANSFER, async (context, args) => {
    const upload = requireTransfer(context, args);
    const uploadStrategy = findStrategy(upload);
    const isMultipart = uploadStrategy === "multipart";
    const completedParts = isMultipart ? Array.isArray : undefined;
    // The first check accepts either strategy and an optional part list. This one ties both to the
    // stored upload: the strategy must be the one it was opened with, and a part list belongs to
    // multipart alone.
    requireArguments(args, { ...FINISHED_TRANSFER, uploadStrategy, completedParts });
    // For a single put the caller names no parts, so storage's own list is used.
    await completeUpload(context, upload, args.completedParts ?? context.storage.listParts(upload));
    return { transferId: upload.sessionId, status: "uploaded" };
  }),

  "desktopObjectTransfersNode:failTransferForViewer": action(
    { transferId: isFilledText, failureReason: isFilledText },
    (context, args) => {
      context.storage.remove(requireTransfer(context, args));
      return { status: "failed" };
    },
  ),
};

function requireTransfer(context: CallContext, { transferId }: FunctionArguments): Upload {
  const viewer = requireViewer(context);
  // An unknown id, another user's transfer and an upload that carries a bundle all end in the same
  // error, so the caller can't tell them apart.
  const upload = context.model.uploads.find(
    ({ sessionId, ownerId, bundle }) => sessionId === transferId && ownerId === viewer.id && bundle === null,
  );
  if (!upload) throw new BackendError("This transfer no longer exists.");
  return upload;
}

function findStrategy({ partSizeBytes }: Upload): "multipart" | "single_put" {
  return partSizeBytes === null ? "single_put" : "multipart";
}
