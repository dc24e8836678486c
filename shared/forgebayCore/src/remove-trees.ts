import { rm } from "node:fs/promises";
import { exists } from "./copy-if-missing.ts";
import { runProgram } from "./run-program.ts";

/** Deletes files and folders. With many thousands of files, Node's own `rm` would block this whole process. */
export async function removeTrees(...paths: string[]): Promise<void> {
  const present = await Promise.all(paths.map(exists));
  const found = paths.filter((_path, index) => present[index]);
  if (found.length === 0) return;
  if (process.platform === "win32") {
    await Promise.all(found.map((path) => rm(path, { recursive: true, force: true, maxRetries: 5 })));
    return;
  }
  const { exitCode, stderr } = await runProgram("rm", ["-rf", "--", ...found]);
  if (exitCode !== 0) throw new Error(stderr.trim() || `rm exited ${exitCode}`);
}
