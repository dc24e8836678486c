/*
 * Keeps records of attached files on this side of the bridge and gives pages a random handle and a
 * description for each. Single files and batches become records through the functions of
 * attachment-sources, and a batch that must be complete goes through registerAll, which revokes
 * its earlier items if one fails. Reading, hashing and uploading start with records.find, which
 * measures the file again and supplies a signal that aborts on revocation; withFile then lends
 * them the open file. A computed hash leaves its size in the record for later uploads.
 */
import { basename } from "node:path";
import { DESKTOP_OBJECT_TRANSFER_MAX_FILE_BYTES } from "@orvane/forgebay-core/desktop-object-transfers";
import type { attachments } from "../bridge/components/attachments.ts";
import type { PickedAttachment, PickedAttachmentBatch } from "../bridge/contract/attachments.ts";
import type { PickFiles } from "../foundation/create-file-picker.ts";
import { archiveFolder, describePath, keepBrowserFile, retainPath } from "./attachment-sources.ts";
import { createAttachmentRecords, describeAttachment } from "./create-attachment-records.ts";
import { maybeNormalizePhotoAttachment, type PhotoImages } from "./maybe-normalize-photo-attachment.ts";
import { uploadDesktopObjectTransferFromLocalFile } from "./object-transfers/upload-desktop-object-transfer-from-local-file.ts";
import { isFolder, type PickedAttachmentRecord, withFile } from "./picked-attachment-record.ts";
import { computeFileSha256, readFileContent } from "./read-file-content.ts";

export interface DesktopAttachmentManagerDeps {
  /** Used to shrink large photos. Without it, pages get them unchanged. */
  images?: PhotoImages | null;
  /**
   * Limits the compressed archive, not the folder's content. Packing stops as soon as the limit is
   * passed.
   */
  maxFolderArchiveBytes?: number;
  pickFiles: PickFiles;
}

export type DesktopAttachmentManager = typeof attachments;

/**
 * Carries the folder's name as its message out of registerAll, which revokes the batch on the way,
 * to registerEntries, which turns it into a normal result.
 */
class OversizedFolder extends Error {}

/** Files and folders that a person hands to the page, which holds only handles and never learns a path. */
export function createDesktopAttachmentManager({
  images = null,
  maxFolderArchiveBytes = DESKTOP_OBJECT_TRANSFER_MAX_FILE_BYTES,
  pickFiles,
}: DesktopAttachmentManagerDeps): DesktopAttachmentManager {
  const records = createAttachmentRecords();

  return {
    pickFiles: async (window) =>
      registerPaths(await pickFiles(window, { properties: ["openFile", "multiSelections"] })),
    pickFolders: async (window) =>
      registerEntries(await pickFiles(window, { properties: ["openDirectory", "multiSelections"] })),
    registerPaths,
    registerEntries,
    // A dropped file is held open, so its handle keeps giving the same file even if another takes
    // its path. Folders are refused here.
    registerDroppedPaths: async (paths) => ({ files: await registerAll(paths, retainPath) }),
    importBrowserFiles: async (files) => ({ files: await registerAll(files, keepBrowserFile) }),
    async describePickedFile(pickedHandleId) {
      // Every failure becomes null, and a file that can't be measured has lost its handle by then.
      const found = await records.find(pickedHandleId).catch(() => null);
      return found && describeAttachment(pickedHandleId, found.record);
    },
    async readPickedFile(pickedHandleId) {
      const { content, description } = await readContent(pickedHandleId);
      const { isImage, mimeType } = description;
      const base64 = content.toString("base64");
      // An image whose type is unknown gets no data URL, since the URL has to name the type.
      return { ...description, base64, dataUrl: isImage && mimeType ? `data:${mimeType};base64,${base64}` : null };
    },
    async readPickedFileBytes(pickedHandleId) {
      const { content, description } = await readContent(pickedHandleId);
      return { ...description, bytes: toArrayBuffer(content) };
    },
    async computePickedFileSha256(pickedHandleId) {
      const { record, signal } = await records.find(pickedHandleId);
      // Reads the size only once: other calls may update it while this one computes the hash.
      const { sizeBytes } = record;
      const sha256 = await withFile(record, (file) => computeFileSha256(file, sizeBytes, signal));
      // Set only once the hash is complete, so a failed or aborted computation leaves the earlier
      // value.
      record.digestedBytes = sizeBytes;
      return { pickedHandleId, sha256, sizeBytes };
    },
    async uploadPickedFileToObjectTransfer({ onProgress, pickedHandleId, uploadSession }) {
      const { record, signal } = await records.find(pickedHandleId);
      // Taken before the upload starts, so a hash computed meanwhile doesn't change what this
      // upload is compared with.
      const { digestedBytes } = record;
      return withFile(record, (fileHandle) =>
        uploadDesktopObjectTransferFromLocalFile({ digestedBytes, fileHandle, onProgress, signal, uploadSession }),
      );
    },
    revokePickedFile: records.revoke,
  };

  /** Stops at the first path that fails; the files before it stay registered. */
  async function registerPaths(paths: string[]): Promise<PickedAttachmentBatch> {
    const files: PickedAttachment[] = [];
    for (const path of paths) files.push(records.register(await describePath(path)));
    return { files };
  }

  async function registerEntries(paths: string[]): Promise<PickedAttachmentBatch> {
    try {
      const files = await registerAll(paths, async (path) => {
        if (!(await isFolder(path))) return retainPath(path);
        const archive = await archiveFolder(path, maxFolderArchiveBytes);
        // Names a disk's root by its path, since its basename is empty.
        if (!archive) throw new OversizedFolder(basename(path) || path);
        return archive;
      });
      return { files, oversizedFolderName: null };
    } catch (error) {
      // All files registered before the oversized folder are revoked by now, so the empty list is
      // accurate.
      if (error instanceof OversizedFolder) return { files: [], oversizedFolderName: error.message };
      throw error;
    }
  }

  /** Registers all items, one after another, or none if one fails. */
  async function registerAll<Item>(
    items: readonly Item[],
    prepare: (item: Item, index: number) => Promise<PickedAttachmentRecord>,
  ): Promise<PickedAttachment[]> {
    const files: PickedAttachment[] = [];
    try {
      // One at a time, so the handles have the order of the items, and the list holds exactly what
      // a failure must undo.
      for (const [index, item] of items.entries()) files.push(records.register(await prepare(item, index)));
      return files;
    } catch (error) {
      // Waits for the files to be released before the error goes on, so the caller finds no copies
      // left.
      await Promise.all(files.map(({ pickedHandleId }) => records.revoke(pickedHandleId)));
      throw error;
    }
  }

  async function readContent(pickedHandleId: string) {
    const { record, signal } = await records.find(pickedHandleId);
    const stored = await withFile(record, (file) => readFileContent(file, record.sizeBytes, signal));
    // Works on the bytes in memory. The stored file and its record don't change, so uploads and
    // hashes still use the original.
    const photo = maybeNormalizePhotoAttachment({ content: stored, mimeType: record.mimeType }, images);
    const content = photo ?? stored;
    const mimeType = photo ? "image/jpeg" : record.mimeType;
    return {
      content,
      description: describeAttachment(pickedHandleId, { ...record, mimeType, sizeBytes: content.length }),
    };
  }
}

/** Copies the bytes only if they are part of a larger buffer. */
function toArrayBuffer({ buffer, byteLength, byteOffset }: Buffer): ArrayBuffer {
  const memory = buffer as ArrayBuffer;
  return byteLength === memory.byteLength ? memory : memory.slice(byteOffset, byteOffset + byteLength);
}
