/*
 * Turns the untyped values that pages send about attachments into typed ones, or throws an error
 * that names the wrong part. The functions keep no state and can be called in any order. The
 * upload check uses the handle check for its own handle, so both accept the same ids.
 */
import { isText } from "@orvane/forgebay-core/read-value";
import { list, record, text } from "../checks.ts";
import type { BrowserAttachmentFile, DesktopObjectTransferUploadRequest } from "../contract/attachments.ts";

/** Never trimmed: blanks belong to a name, and without them the path may lead to another file. */
export function normalizeDroppedAttachmentPaths(value: unknown): string[] {
  return list(value, "Invalid dropped attachment paths.").map((path) => {
    if (!isText(path) || path === "") throw new Error("Invalid dropped attachment path.");
    return path;
  });
}

export function normalizeBrowserAttachmentFiles(value: unknown): BrowserAttachmentFile[] {
  // A name or type that isn't text becomes an empty string, but bytes of the wrong kind refuse the
  // whole list.
  return list(value, "Invalid imported attachments.").map((entry) => {
    const { name, mimeType, bytes } = record(entry, "Invalid imported attachment.");
    return {
      name: isText(name) ? name : "",
      mimeType: isText(mimeType) ? mimeType : "",
      bytes: readBytes(bytes),
    };
  });
}

/**
 * Blanks around the id are dropped, so " h " becomes "h", and an id of blanks alone throws.
 */
export function normalizePickedAttachmentHandleId(value: unknown): string {
  return text(value, "Invalid picked attachment handle.");
}

export function normalizeDesktopObjectTransferUploadRequest(value: unknown): DesktopObjectTransferUploadRequest {
  const request = record(value, "Invalid desktop object transfer upload request.");
  const uploadRequestId = request.uploadRequestId as number;
  // This check makes the cast above true: "3", 0, 1.5 and anything above 2^53 - 1 throw.
  if (!Number.isSafeInteger(uploadRequestId) || uploadRequestId <= 0) {
    throw new Error("Invalid desktop object transfer upload request id.");
  }
  return {
    pickedHandleId: normalizePickedAttachmentHandleId(request.pickedHandleId),
    uploadRequestId,
    uploadSession: request.uploadSession,
  };
}

/** Returns only the bytes that a typed array covers: its buffer may hold more. */
function readBytes(value: unknown): ArrayBuffer | Uint8Array {
  if (value instanceof ArrayBuffer) return value;
  // A view at offset 1 with length 2 over four bytes gives just those two, still in the same
  // buffer. A DataView or a wider typed array comes out as a Uint8Array too.
  if (ArrayBuffer.isView(value)) return new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
  throw new Error("Invalid imported attachment bytes.");
}
