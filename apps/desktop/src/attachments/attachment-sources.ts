/*
 * Turns paths, folders and bytes from a page into attachment records. A record refers either to
 * the user's own file, by path or also by an open handle, or to a new file in a temp folder. The
 * handle or temp folder passes to the caller with the record. If the work fails before that,
 * `releaseOnFailure` frees it.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { basename, extname } from "node:path";
import {
  buildDesktopFolderAttachmentArchiveName,
  DESKTOP_FOLDER_ATTACHMENT_MIME_TYPE,
} from "@orvane/forgebay-core/desktop-folder-attachments";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import type { BrowserAttachmentFile } from "../bridge/contract/attachments.ts";
import { createDesktopFolderArchive } from "./create-desktop-folder-archive.ts";
import { extensionForMimeType, guessMimeTypeFromPath } from "./image-mime-types.ts";
import { measureFile, openToRead, type PickedAttachmentRecord, releaseAttachment } from "./picked-attachment-record.ts";
import { buildTempFilePath, createTempRoot } from "./temp-roots.ts";

/** The user's file, opened by its path for every read. */
export async function describePath(path: string): Promise<PickedAttachmentRecord> {
  return describeFile({ path });
}

/** The user's file, kept open, so that it doesn't matter if another file takes its path. */
export async function retainPath(path: string): Promise<PickedAttachmentRecord> {
  const fileHandle = await openToRead(path);
  // The handle is already open, so it has to be closed if measuring the file fails.
  return releaseOnFailure({ fileHandle }, () => describeFile({ fileHandle, path }));
}

/** Packs a folder into an archive; null if the archive exceeds the limit. */
export async function archiveFolder(folderPath: string, maxBytes: number): Promise<PickedAttachmentRecord | null> {
  const name = buildDesktopFolderAttachmentArchiveName(basename(folderPath));
  const tempRootPath = await createTempRoot();
  return releaseOnFailure({ tempRootPath }, async () => {
    const path = buildTempFilePath(tempRootPath, name);
    const sizeBytes = await createDesktopFolderArchive({ folderPath, maxBytes, outputPath: path });
    if (sizeBytes === null) {
      // Exceeding the limit is a normal result and not an error, so `releaseOnFailure` doesn't
      // step in and the temp folder has to be released here.
      await releaseAttachment({ tempRootPath });
      return null;
    }
    const mimeType = DESKTOP_FOLDER_ATTACHMENT_MIME_TYPE;
    return { name, mimeType, isImage: false, sizeBytes, path, tempRootPath };
  });
}

/** Stores a copy of a file that a page holds only as bytes. */
export async function keepBrowserFile(file: BrowserAttachmentFile, index: number): Promise<PickedAttachmentRecord> {
  // A blank type becomes null, and " Image/PNG " becomes "image/png".
  const givenType = file.mimeType.trim().toLowerCase() || null;
  const name = normalizeImportedAttachmentName(file.name, givenType, index);
  const guessedType = guessMimeTypeFromPath(name);
  const tempRootPath = await createTempRoot();
  return releaseOnFailure({ tempRootPath }, async () => {
    const path = buildTempFilePath(tempRootPath, `${randomUUID()}-${name}`);
    // Wraps a bare `ArrayBuffer`, which has no `length`, so that the size can be read below.
    const bytes = file.bytes instanceof ArrayBuffer ? new Uint8Array(file.bytes) : file.bytes;
    // The flag "wx" makes the write fail if the path exists, so no file is overwritten.
    await writeFile(path, bytes, { mode: PRIVATE_FILE.mode, flag: "wx" });
    // The given type wins over the guessed one, but either can mark the file as an image.
    return {
      name,
      mimeType: givenType ?? guessedType,
      isImage: givenType?.startsWith("image/") || guessedType !== null,
      sizeBytes: bytes.length,
      path,
      tempRootPath,
    };
  });
}

/**
 * Drops folders from the name. An empty name with index 0 becomes "pasted-image-1", plus an
 * extension if the type is known. An existing extension is kept, even if it doesn't fit the type.
 */
function normalizeImportedAttachmentName(givenName: string, mimeType: string | null, index: number): string {
  const name = basename(givenName.trim()) || `pasted-image-${index + 1}`;
  return extname(name) || !mimeType ? name : name + extensionForMimeType(mimeType);
}

async function describeFile(
  place: Pick<PickedAttachmentRecord, "fileHandle" | "path">,
): Promise<PickedAttachmentRecord> {
  const mimeType = guessMimeTypeFromPath(place.path);
  const sizeBytes = await measureFile(place);
  return { ...place, name: basename(place.path), mimeType, isImage: mimeType !== null, sizeBytes };
}

async function releaseOnFailure<Result>(
  held: Pick<PickedAttachmentRecord, "fileHandle" | "tempRootPath">,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    // Without `await`, a rejection would bypass the `catch` and nothing would be released.
    return await work();
  } catch (error) {
    await releaseAttachment(held);
    throw error;
  }
}
