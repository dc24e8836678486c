import { createHash } from "node:crypto";
import { constants, createReadStream, type Stats } from "node:fs";
import { lstat, open, realpath, stat, writeFile } from "node:fs/promises";
import { hasTarFailed } from "@orvane/forgebay-core/has-tar-failed";
import { runProgram } from "@orvane/forgebay-core/run-program";
import type { CopyableItem } from "../../computer-access-copy-inspection.ts";
import { countItem } from "./inspect-copy.ts";

export interface PrepareArguments extends Pick<CopyableItem, "itemKind" | "realPath"> {
  outputPath: string;
}

/** Size and hash of the file that will be uploaded. */
export interface PreparedCopy {
  sizeBytes: number;
  sha256: string;
}

/** Writes the copy as a single file that only its owner can read. Changes this process's working directory. */
export async function prepareCopy({ itemKind, outputPath, realPath }: PrepareArguments): Promise<PreparedCopy> {
  await (itemKind === "file" ? copyFile(realPath, outputPath) : archiveFolder(realPath, outputPath));
  const hash = createHash("sha256");
  let sizeBytes = 0;
  for await (const chunk of createReadStream(outputPath)) {
    hash.update(chunk);
    sizeBytes += chunk.length;
  }
  return { sizeBytes, sha256: hash.digest("hex") };
}

async function copyFile(realPath: string, outputPath: string): Promise<void> {
  // If a pipe has replaced the file, opening it would otherwise wait for a writer.
  await using source = await open(realPath, constants.O_RDONLY | constants.O_NONBLOCK);
  const details = await source.stat();
  await confirmItem(realPath, details);
  await using output = await open(outputPath, "wx", 0o600);
  // Copies only the size that was checked: a program may still be appending to the file.
  if (details.size > 0) await writeFile(output, source.createReadStream({ end: details.size - 1 }));
}

async function archiveFolder(realPath: string, outputPath: string): Promise<void> {
  // From here on, "." stays this folder, even if something else takes its path.
  process.chdir(realPath);
  await confirmItem(realPath, await stat("."));
  await (await open(outputPath, "wx", 0o600)).close();
  const { exitCode, stderr } = await runProgram("tar", ["-czf", outputPath, "-C", ".", "."], {
    // Without COPYFILE_DISABLE, tar on macOS adds files that hold only metadata.
    env: { ...process.env, COPYFILE_DISABLE: "1" },
    ownGroup: true,
  });
  if (await hasTarFailed(exitCode)) throw new Error(stderr.trim() || `tar exited with ${exitCode}`);
}

/**
 * Throws unless the opened item is still what the person saw: something else may be at the path by now, the path may
 * lead through a symlink, or the item may have grown beyond the limits.
 */
async function confirmItem(realPath: string, opened: Stats): Promise<void> {
  const found = await lstat(realPath);
  if ((await realpath(realPath)) !== realPath || found.dev !== opened.dev || found.ino !== opened.ino) {
    throw new Error("Something else lies at this path by now.");
  }
  if (!(await countItem(realPath, opened))) throw new Error("By now it is too large to be copied.");
}
