import { once } from "node:events";
import { startProgram, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { CommandError } from "../../git/run-command.ts";
import { gzipInParallel } from "./gzip-in-parallel.ts";

/** Only the end of tar's messages is kept: the reason for a failure stands there. */
const MAX_ERROR_BYTES = 64 * 1024;

/** Streams the folder's content as a compressed archive, with names relative to it. Writes nothing to disk. */
export function createTarGz({ stagingRoot }: { stagingRoot: string }): AsyncGenerator<Buffer> {
  return gzipInParallel(packFolder(stagingRoot));
}

async function* packFolder(folder: string): AsyncGenerator<Buffer> {
  await takeStartTurn();
  // On macOS, tar would add a "._" file with the extended attributes of each file.
  const env = { ...process.env, COPYFILE_DISABLE: "1" };
  const tar = startProgram("tar", ["-cf", "-", "-C", folder, "."], { env });
  const closed = once(tar, "close");
  closed.catch(() => {});
  let errors = "";
  tar.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-MAX_ERROR_BYTES);
  });
  try {
    yield* tar.stdout;
    const [exitCode] = await closed;
    if (exitCode !== 0) throw new CommandError("tar", exitCode, errors);
  } finally {
    stopProgram(tar);
  }
}
