import { event, request } from "./channel.ts";
import { fields, isFiniteNumber } from "./event-readers.ts";

/** Channels that `desktopAttachments` offers to the page directly. Pages get handles, never paths of local files. */
export const attachmentChannels = {
  pickFiles: request<() => PickedAttachmentBatch>("desktop-attachments:pick-files"),
  pickFolders: request<() => PickedAttachmentBatch>("desktop-attachments:pick-folders"),
  describePickedFile: request<(pickedHandleId: string) => PickedAttachment | null>(
    "desktop-attachments:describe-picked-file",
    1,
  ),
  readPickedFile: request<(pickedHandleId: string) => PickedAttachment & { base64: string; dataUrl: string | null }>(
    "desktop-attachments:read-picked-file",
    1,
  ),
  readPickedFileBytes: request<(pickedHandleId: string) => PickedAttachment & { bytes: ArrayBuffer }>(
    "desktop-attachments:read-picked-file-bytes",
    1,
  ),
  computePickedFileSha256: request<
    (pickedHandleId: string) => { pickedHandleId: string; sha256: string; sizeBytes: number }
  >("desktop-attachments:compute-picked-file-sha256", 1),
  revokePickedFile: request<(pickedHandleId: string) => boolean>("desktop-attachments:revoke-picked-file", 1),
};

/** Channels for which the page bridge first turns the page's `File` objects into paths or bytes. */
export const attachmentImportChannels = {
  adoptDroppedFiles: request<(paths: string[]) => PickedAttachmentBatch>("desktop-attachments:adopt-dropped-files", 1),
  adoptDroppedEntries: request<(paths: string[]) => PickedAttachmentBatch>(
    "desktop-attachments:adopt-dropped-entries",
    1,
  ),
  importBrowserFiles: request<(files: BrowserAttachmentFile[]) => PickedAttachmentBatch>(
    "desktop-attachments:import-browser-files",
    1,
  ),
};

export const objectTransferChannels = {
  uploadPickedFile: request<(request: DesktopObjectTransferUploadRequest) => DesktopObjectTransferUploadResult>(
    "desktop-object-transfers:upload-picked-file",
    1,
  ),
  uploadProgress: event(
    "desktop-object-transfers:upload-progress",
    fields({ totalBytes: isFiniteNumber, uploadedBytes: isFiniteNumber, uploadRequestId: isFiniteNumber }),
  ),
};

export interface PickedAttachment {
  pickedHandleId: string;
  name: string;
  mimeType: string | null;
  sizeBytes: number;
  isImage: boolean;
}

export interface PickedAttachmentBatch {
  files: PickedAttachment[];
  /** The folder that was too large to archive; nothing was attached then. */
  oversizedFolderName?: string | null;
}

export interface BrowserAttachmentFile {
  name: string;
  mimeType: string;
  bytes: ArrayBuffer | Uint8Array;
}

export interface DesktopObjectTransferUploadRequest {
  pickedHandleId: string;
  /** Tells the page's uploads apart. */
  uploadRequestId: number;
  /** The service's own record of where to send the bytes. */
  uploadSession: unknown;
}

export interface DesktopObjectTransferUploadResult {
  completedParts: { etag: string; partNumber: number }[];
}
