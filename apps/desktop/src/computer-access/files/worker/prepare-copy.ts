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

/** What will be uploaded. */
export interface PreparedCopy {
  sizeBytes: number;
  sha256: string;
}

/** Writes one file that has everything, readable for its owner alone. It changes this process's working folder. */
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
  // A pipe that has taken the file's place would wait for its writer.
  await using source = await open(realPath, constants.O_RDONLY | constants.O_NONBLOCK);
  const details = await source.stat();
  await confirmItem(realPath, details);
  await using output = await open(outputPath, "wx", 0o600);
  // A program may go on writing into it.
  if (details.size > 0) await writeFile(output, source.createReadStream({ end: details.size - 1 }));
}

async function archiveFolder(realPath: string, outputPath: string): Promise<void> {
  // From here on "." is this very folder, whatever comes to lie at its path.
  process.chdir(realPath);
  await confirmItem(realPath, await stat("."));
  await (await open(outputPath, "wx", 0o600)).close();
  const { exitCode, stderr } = await runProgram("tar", ["-czf", outputPath, "-C", ".", "."], {
    // Else macOS's tar adds a second file with metadata to many.
    env: { ...process.env, COPYFILE_DISABLE: "1" },
    ownGroup: true,
  });
  if (await hasTarFailed(exitCode)) throw new Error(stderr.trim() || `tar exited with ${exitCode}`);
}

/**
 * What was opened must still be what the person saw: something else may have been put at the path, or a link into it, or more
 * into it than may be copied at a time.
 */
async function confirmItem(realPath: string, opened: Stats): Promise<void> {
  const found = await lstat(realPath);
  if ((await realpath(realPath)) !== realPath || found.dev !== opened.dev || found.ino !== opened.ino) {
    throw new Error("Something else lies at this path by now.");
  }
  if (!(await countItem(realPath, opened))) throw new Error("By now it is too large to be copied.");
}
