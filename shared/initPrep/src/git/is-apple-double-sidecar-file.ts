import { lstat, open } from "node:fs/promises";
import { basename } from "node:path";

/** Magic number and version. */
const HEADER = Buffer.from([0x00, 0x05, 0x16, 0x07, 0x00, 0x02, 0x00, 0x00]);

/** Whether a file is one of the "._" files in which macOS keeps metadata that the file system can't hold. */
export async function isAppleDoubleSidecarFile(path: string): Promise<boolean> {
  if (!basename(path).startsWith("._") || !(await isRegularFile(path))) return false;
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEADER.length), 0, HEADER.length, 0);
    return bytesRead === HEADER.length && buffer.equals(HEADER);
  } finally {
    await file.close();
  }
}

async function isRegularFile(path: string): Promise<boolean> {
  try {
    return (await lstat(path)).isFile();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return false;
    throw error;
  }
}
