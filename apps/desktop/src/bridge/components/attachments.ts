import type { PlatformWindow } from "../../platform/windows.ts";
import type {
  BrowserAttachmentFile,
  DesktopObjectTransferUploadResult,
  PickedAttachment,
  PickedAttachmentBatch,
} from "../contract/attachments.ts";
import { missing } from "./operation.ts";

const NO_ATTACHMENTS = "Desktop attachments unavailable.";

/**
 * The window may be null, so an implementation must cope with having none.
 */
type FromWindow = (window: PlatformWindow | null) => Promise<PickedAttachmentBatch>;
type FromPaths = (paths: string[]) => Promise<PickedAttachmentBatch>;
/**
 * Only describePickedFile may answer null here; the types of the reads and the hash have no null.
 */
type OfHandle<Answer> = (pickedHandleId: string) => Promise<Answer>;

export const attachments = {
  pickFiles: missing<FromWindow>(NO_ATTACHMENTS),
  pickFolders: missing<FromWindow>(NO_ATTACHMENTS),
  registerPaths: missing<FromPaths>(NO_ATTACHMENTS),
  registerEntries: missing<FromPaths>(NO_ATTACHMENTS),
  registerDroppedPaths: missing<FromPaths>(NO_ATTACHMENTS),
  importBrowserFiles: missing<(files: BrowserAttachmentFile[]) => Promise<PickedAttachmentBatch>>(NO_ATTACHMENTS),
  describePickedFile: missing<OfHandle<PickedAttachment | null>>(NO_ATTACHMENTS),
  readPickedFile: missing<OfHandle<PickedAttachment & { base64: string; dataUrl: string | null }>>(NO_ATTACHMENTS),
  readPickedFileBytes: missing<OfHandle<PickedAttachment & { bytes: ArrayBuffer }>>(NO_ATTACHMENTS),
  computePickedFileSha256:
    missing<OfHandle<{ pickedHandleId: string; sha256: string; sizeBytes: number }>>(NO_ATTACHMENTS),
  revokePickedFile: missing<(pickedHandleId: string) => boolean | Promise<boolean>>(NO_ATTACHMENTS),
  uploadPickedFileToObjectTransfer:
    missing<
      (upload: {
        onProgress(progress: { totalBytes: number; uploadedBytes: number }): void;
        pickedHandleId: string;
        /**
         * Typed unknown, so the uploader has to check its shape before it uses it.
         */
        uploadSession: unknown;
      }) => Promise<DesktopObjectTransferUploadResult>
    >(NO_ATTACHMENTS),
};
