import { constants } from "node:fs";
import { type FileHandle, open, rm, stat } from "node:fs/promises";

/** The file behind a handle. Pages never see its path. */
export interface PickedAttachmentRecord {
  name: string;
  mimeType: string | null;
  isImage: boolean;
  sizeBytes: number;
  /** How many bytes the last computed hash covers. */
  digestedBytes?: number;
  path: string;
  /** Set for dropped files. They are read through it, since another file may have taken their path. */
  fileHandle?: FileHandle;
  /** The client's temporary folder with a copy or an archive. It is removed when the page's handle is revoked. */
  tempRootPath?: string;
}

type FilePlace = Pick<PickedAttachmentRecord, "fileHandle" | "path">;

/** Opens a file for reading, without waiting for a writer if it is a pipe. */
export function openToRead(path: string): Promise<FileHandle> {
  return hidePath(open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0)));
}

export async function isFolder(path: string): Promise<boolean> {
  return (await hidePath(stat(path))).isDirectory();
}

export async function measureFile({ fileHandle, path }: FilePlace): Promise<number> {
  const details = await (fileHandle ? fileHandle.stat() : hidePath(stat(path)));
  if (!details.isFile()) throw new Error("Selected attachment is no longer a file.");
  return details.size;
}

export async function withFile<Result>(
  { fileHandle, path }: FilePlace,
  use: (file: FileHandle) => Promise<Result>,
): Promise<Result> {
  if (fileHandle) return use(fileHandle);
  await using file = await openToRead(path);
  return await use(file);
}

/** Removes the path from an error, since pages see errors. */
async function hidePath<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    const { code, message, path, syscall } = error as NodeJS.ErrnoException;
    throw Object.assign(new Error(message.replace(`, ${syscall} '${path}'`, "")), { code });
  }
}

/** Closes the file and removes the client's copy. The user's own file stays. */
export async function releaseAttachment({
  fileHandle,
  tempRootPath,
}: Pick<PickedAttachmentRecord, "fileHandle" | "tempRootPath">): Promise<void> {
  await fileHandle?.close().catch(() => {});
  if (tempRootPath) await rm(tempRootPath, { recursive: true, force: true, maxRetries: 3 });
}
