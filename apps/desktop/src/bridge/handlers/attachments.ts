/*
 * Connects the attachment channels to the attachments component. Handles, paths and imported files
 * from pages are checked first, so a malformed one throws before the component is called. Picking,
 * importing and uploading are served as separate groups of channels. An upload also sends events
 * back to the page while its request is still open.
 */
import type { IpcInvokeEvent } from "../../platform/web-contents.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { attachmentChannels, attachmentImportChannels, objectTransferChannels } from "../contract/attachments.ts";
import {
  normalizeBrowserAttachmentFiles,
  normalizeDesktopObjectTransferUploadRequest,
  normalizeDroppedAttachmentPaths,
  normalizePickedAttachmentHandleId,
} from "./attachment-requests.ts";

export function serveAttachments({ components, documentOf, platform, sendEvent, serve, testing }: BridgeContext): void {
  const { attachments } = components;
  const windowOf = ({ sender }: IpcInvokeEvent) => platform.BrowserWindow.fromWebContents(sender);
  const handleId = normalizePickedAttachmentHandleId;

  serve(attachmentChannels, {
    pickFiles: (event) => {
      // Paths that the testing hook hands over take the place of the picker. Even an empty array
      // would, since it is truthy.
      const paths = testing.takeLocalPaths();
      return paths ? attachments.registerPaths(paths) : attachments.pickFiles(windowOf(event));
    },
    pickFolders: (event) => {
      const paths = testing.takeLocalPaths();
      return paths ? attachments.registerEntries(paths) : attachments.pickFolders(windowOf(event));
    },
    describePickedFile: (id) => attachments.describePickedFile(handleId(id)),
    readPickedFile: (id) => attachments.readPickedFile(handleId(id)),
    readPickedFileBytes: (id) => attachments.readPickedFileBytes(handleId(id)),
    computePickedFileSha256: (id) => attachments.computePickedFileSha256(handleId(id)),
    revokePickedFile: (id) => attachments.revokePickedFile(handleId(id)),
  });

  serve(attachmentImportChannels, {
    adoptDroppedFiles: (paths) => attachments.registerDroppedPaths(normalizeDroppedAttachmentPaths(paths)),
    // Dropped entries are registered the same way as picked folders, whereas dropped files have a
    // method of their own.
    adoptDroppedEntries: (paths) => attachments.registerEntries(normalizeDroppedAttachmentPaths(paths)),
    importBrowserFiles: (files) => attachments.importBrowserFiles(normalizeBrowserAttachmentFiles(files)),
  });

  serve(objectTransferChannels, {
    uploadPickedFile: (request, { sender }) => {
      const { pickedHandleId, uploadRequestId, uploadSession } = normalizeDesktopObjectTransferUploadRequest(request);
      // Must be read before the upload starts: progress is compared with the document that asked,
      // not with the one that the page shows later.
      const askedBy = documentOf(sender);
      return attachments.uploadPickedFileToObjectTransfer({
        pickedHandleId,
        uploadSession,
        onProgress: ({ totalBytes, uploadedBytes }) => {
          // The next document gets no progress: it counts uploads from 1 again, and would take this one for its own.
          if (documentOf(sender) !== askedBy) return;
          // All uploads share this channel, so the id is what lets the page find the listener that
          // the progress belongs to.
          sendEvent(sender, objectTransferChannels.uploadProgress, { totalBytes, uploadedBytes, uploadRequestId });
        },
      });
    },
  });
}
