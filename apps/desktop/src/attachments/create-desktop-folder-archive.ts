import { once } from "node:events";
import { open } from "node:fs/promises";
import { hasTarFailed } from "@orvane/forgebay-core/has-tar-failed";
import { PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { startProgram, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { TEMP_ROOT_PREFIX } from "./temp-roots.ts";

export interface FolderArchiveOptions {
  folderPath: string;
  maxBytes: number;
  outputPath: string;
}

const STDERR_TAIL_LENGTH = 2_048;
// The last pattern leaves out the client's temporary folders: the one with this archive may lie in the packed folder.
const LEFT_OUT = [".DS_Store", "._*", `${TEMP_ROOT_PREFIX}??????`];

/**
 * Packs a folder's content with the system's tar. Returns the archive's size, or null as soon as it passes the limit.
 * In that case, and after a failure, the caller removes the incomplete archive.
 */
export async function createDesktopFolderArchive({
  folderPath,
  maxBytes,
  outputPath,
}: FolderArchiveOptions): Promise<number | null> {
  await using output = await open(outputPath, "w", PRIVATE_FILE.mode);
  await takeStartTurn();
  const tar = startProgram(
    "tar",
    ["-czf", "-", "--no-xattrs", ...LEFT_OUT.map((name) => `--exclude=${name}`), "-C", folderPath, "."],
    // Without COPYFILE_DISABLE, tar on macOS adds a metadata file for each file.
    { env: { ...process.env, COPYFILE_DISABLE: "1" }, ownGroup: true },
  );
  const closed = once(tar, "close");
  closed.catch(() => {});
  let complaints = "";
  tar.stderr.setEncoding("utf8").on("data", (text: string) => {
    complaints = (complaints + text).slice(-STDERR_TAIL_LENGTH);
  });
  let sizeBytes = 0;
  try {
    for await (const chunk of tar.stdout) {
      sizeBytes += chunk.length;
      if (sizeBytes > maxBytes) return null;
      await output.appendFile(chunk);
    }
    const [exitCode] = await closed;
    // Replaces the folder's path: pages see the error, but must not learn the path.
    const reason = complaints.replace(`tar: ${folderPath}:`, "tar: .:").trim();
    if (await hasTarFailed(exitCode)) throw new Error(reason || `tar failed with code ${exitCode}`);
    return sizeBytes;
  } finally {
    stopProgram(tar);
  }
}
