import { constants } from "node:fs";
import { type FileHandle, open, rm, stat } from "node:fs/promises";

/** What stands behind a handle. Pages never see where its bytes lie. */
export interface PickedAttachmentRecord {
  name: string;
  mimeType: string | null;
  isImage: boolean;
  sizeBytes: number;
  /** How much of the file the last digest stands for. */
  digestedBytes?: number;
  path: string;
  /** A dropped file's. It is read through this alone, so that it stays what was dropped. */
  fileHandle?: FileHandle;
  /** The client's own folder around a copy or an archive. It goes with the handle. */
  tempRootPath?: string;
}

type FilePlace = Pick<PickedAttachmentRecord, "fileHandle" | "path">;

/** Opens a file to read it, and never waits for somebody to write into a pipe. */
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

/** Failures reach the page, which learns no paths. */
async function hidePath<Result>(work: Promise<Result>): Promise<Result> {
  try {
    return await work;
  } catch (error) {
    const { code, message, path, syscall } = error as NodeJS.ErrnoException;
    throw Object.assign(new Error(message.replace(`, ${syscall} '${path}'`, "")), { code });
  }
}

/** The user's own files stay as they are. */
export async function releaseAttachment({
  fileHandle,
  tempRootPath,
}: Pick<PickedAttachmentRecord, "fileHandle" | "tempRootPath">): Promise<void> {
  await fileHandle?.close().catch(() => {});
  if (tempRootPath) await rm(tempRootPath, { recursive: true, force: true, maxRetries: 3 });
}
