import { once } from "node:events";
import { startProgram, stopProgram, takeStartTurn } from "@orvane/forgebay-core/start-program";
import { CommandError } from "../../git/run-command.ts";
import { gzipInParallel } from "./gzip-in-parallel.ts";

/** What tar has to say of its failure stands at the end. */
const MAX_ERROR_BYTES = 64 * 1024;

/** The folder's content as one compressed archive, with names relative to it. Nothing readable is left on disk. */
export function createTarGz({ stagingRoot }: { stagingRoot: string }): AsyncGenerator<Buffer> {
  return gzipInParallel(packFolder(stagingRoot));
}

async function* packFolder(folder: string): AsyncGenerator<Buffer> {
  await takeStartTurn();
  // macOS would add a file for the attributes of each one.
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
