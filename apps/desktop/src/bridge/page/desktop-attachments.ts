/*
 * Lets a page hand files to the client: dropped files as local paths, browser files as bytes, and
 * picked files by a handle for upload. Lists of files are checked here before they are sent, so
 * one bad entry stops the whole call. Uploads share one progress channel and are told apart by a
 * number.
 */
import {
  attachmentChannels,
  attachmentImportChannels,
  type BrowserAttachmentFile,
  type DesktopObjectTransferUploadResult,
  objectTransferChannels,
  type PickedAttachmentBatch,
} from "../contract/attachments.ts";
import { isListener, neverSubscribed, tell } from "./listeners.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

interface Upload {
  onProgress?: (progress: { totalBytes: number; uploadedBytes: number }) => void;
  pickedHandleId: string;
  uploadSession: unknown;
}

export function createDesktopAttachments(ipc: PageIpc, getPathForFile: (file: File) => string) {
  const imports = pageObject(attachmentImportChannels, ipc);
  const transfers = pageObject(objectTransferChannels, ipc);
  // Lives as long as this object and grows by one per upload, giving 1, 2, 3.
  let nextUploadRequestId = 1;

  return {
    ...pageObject(attachmentChannels, ipc),
    adoptDroppedFiles: (files: File[]) => imports.adoptDroppedFiles(localPaths(files)),
    adoptDroppedEntries: (files: File[]) => imports.adoptDroppedEntries(localPaths(files)),
    importBrowserFiles: async (files: File[]): Promise<PickedAttachmentBatch> =>
      imports.importBrowserFiles(await readBrowserFiles(files)),
    uploadPickedFileToObjectTransfer,
  };

  // Throws at once, unlike `importBrowserFiles`, whose errors arrive as a rejected promise.
  function localPaths(files: File[]): string[] {
    if (!Array.isArray(files)) throw new Error("Dropped attachments must be provided as an array of File objects.");
    return files.map((file) => {
      const path = getPathForFile(file);
      if (!path) throw new Error("Dropped attachment is not a local file.");
      // Not trimmed: a name can begin or end with blanks.
      return path;
    });
  }

  function uploadPickedFileToObjectTransfer(upload: Upload): Promise<DesktopObjectTransferUploadResult> {
    const { onProgress, pickedHandleId, uploadSession } = upload;
    const uploadRequestId = nextUploadRequestId++;
    // Listening starts before the upload, so early progress isn't lost. With uploads 1 and 2
    // running, each listener hears about both and passes on just its own.
    const stopListening = isListener(onProgress)
      ? transfers.uploadProgress(({ totalBytes, uploadedBytes, uploadRequestId: id }) => {
          if (id === uploadRequestId) tell(onProgress, { totalBytes, uploadedBytes });
        })
      : neverSubscribed;
    // `finally` ends the listening on success and failure alike.
    return transfers.uploadPickedFile({ pickedHandleId, uploadRequestId, uploadSession }).finally(stopListening);
  }
}

async function readBrowserFiles(files: File[]): Promise<BrowserAttachmentFile[]> {
  if (!Array.isArray(files)) throw new Error("Imported attachments must be provided as an array of File objects.");
  // Checks the whole list before reading any file. Looking for `arrayBuffer`, not using
  // `instanceof`, also accepts files that were created in another frame.
  for (const file of files as unknown[]) {
    if (typeof file !== "object" || file === null || typeof (file as File).arrayBuffer !== "function") {
      throw new Error("Imported attachment is not a browser file.");
    }
  }
  // Reads in parallel but keeps the order of the list; one failed read rejects the whole import.
  return Promise.all(
    files.map(async (file) => ({
      name: textOf(file.name),
      mimeType: textOf(file.type),
      bytes: await file.arrayBuffer(),
    })),
  );
}

function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
