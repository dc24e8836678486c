import { randomUUID } from "node:crypto";
import { readText } from "@orvane/forgebay-core/read-value";
import { isSha256, isSize, isText } from "../../find-mismatch.ts";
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

const ADDRESS_LIFETIME_MS = 15 * 60_000;
const MAX_FILE_BYTES = 5 * 1024 ** 3;

/** Files that people and agents hand over through object storage. */
export const objectTransferFunctions: BackendFunctions = {
  "desktopObjectTransfersNode:createUploadSessionForViewer": action((context, args) => {
    const { id: ownerId } = requireViewer(context);
    requireArguments(args, {
      contentType: (value) => value === null || isText(value),
      fileName: isText,
      purpose: isText,
      sha256: isSha256,
      sizeBytes: (value) => isSize(value) && value <= MAX_FILE_BYTES,
    });
    const sizeBytes = args.sizeBytes as number;
    const expiresAt = new Date(context.now + ADDRESS_LIFETIME_MS).toISOString();
    const upload = context.storage.open({
      sessionId: `transfer_${randomUUID()}`,
      ownerId,
      fileName: args.fileName as string,
      objectKey: `transfers/${randomUUID()}`,
      sizeBytes,
      sha256: args.sha256 as string,
      contentType: readText(args.contentType) || "application/octet-stream",
      expiresAt,
      bundle: null,
    });
    const { uploadId, partSizeBytes } = upload;
    const parts = context.storage.sign(upload, expiresAt);
    return {
      transferId: upload.sessionId,
      sizeBytes,
      contentType: args.contentType,
      uploadStrategy: findStrategy(upload),
      singlePutUpload: partSizeBytes === null ? { uploadUrl: parts[0]!.uploadUrl } : null,
      multipartUpload: partSizeBytes === null ? null : { uploadId, partSizeBytes, parts },
    };
  }),

  "desktopObjectTransfersNode:completeUploadForViewer": action(async (context, args) => {
    const upload = requireTransfer(context, args);
    const isMultipart = upload.partSizeBytes !== null;
    requireArguments(args, {
      transferId: isText,
      uploadStrategy: findStrategy(upload),
      ...(isMultipart && { completedParts: Array.isArray }),
    });
    await completeUpload(context, upload, isMultipart ? args.completedParts : context.storage.listParts(upload));
    return { transferId: upload.sessionId, status: "uploaded" };
  }),

  "desktopObjectTransfersNode:failTransferForViewer": action((context, args) => {
    requireArguments(args, { transferId: isText, failureReason: isText });
    context.storage.remove(requireTransfer(context, args));
    return { status: "failed" };
  }),
};

function requireTransfer(context: CallContext, { transferId }: FunctionArguments): Upload {
  const viewer = requireViewer(context);
  const upload = context.model.uploads.find(
    ({ sessionId, ownerId, bundle }) => sessionId === transferId && ownerId === viewer.id && bundle === null,
  );
  if (!upload) throw new BackendError("This transfer no longer exists.");
  return upload;
}

function findStrategy({ partSizeBytes }: Upload): string {
  return partSizeBytes === null ? "single_put" : "multipart";
}
