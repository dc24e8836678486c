import { createHash } from "node:crypto";
import { constants, createReadStream } from "node:fs";
import { lstat, open, realpath, stat, writeFile } from "node:fs/promises";
import { hasTarFailed } from "@orvane/forgebay-core/has-tar-failed";
import { runProgram } from "@orvane/forgebay-core/run-program";
import type { CopyableItem } from "../../computer-access-copy-inspection.ts";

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
  await confirmPlace(realPath, await source.stat());
  await using output = await open(outputPath, "wx", 0o600);
  await writeFile(output, source.createReadStream());
}

async function archiveFolder(realPath: string, outputPath: string): Promise<void> {
  // From here on "." is this very folder, whatever comes to lie at its path.
  process.chdir(realPath);
  await confirmPlace(realPath, await stat("."));
  await (await open(outputPath, "wx", 0o600)).close();
  const { exitCode, stderr } = await runProgram("tar", ["-czf", outputPath, "-C", ".", "."], {
    // Else macOS's tar adds a second file with metadata to many.
    env: { ...process.env, COPYFILE_DISABLE: "1" },
    ownGroup: true,
  });
  if (await hasTarFailed(exitCode)) throw new Error(stderr.trim() || `tar exited with ${exitCode}`);
}

/** What was opened must still be what the person saw: something else may have been put at the path, or a link into it. */
async function confirmPlace(realPath: string, opened: { dev: number; ino: number }): Promise<void> {
  const found = await lstat(realPath);
  if ((await realpath(realPath)) === realPath && found.dev === opened.dev && found.ino === opened.ino) return;
  throw new Error("Something else lies at this path by now.");
}
