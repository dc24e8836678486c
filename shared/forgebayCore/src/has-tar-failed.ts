import { runProgram } from "./run-program.ts";

/**
 * Whether the system's tar has left something out. GNU tar exits with 1 when files have changed while it packed them,
 * as logs and databases do all the time, but the archive is complete. Other kinds of tar report a failure with 1.
 */
export async function hasTarFailed(exitCode: number | null): Promise<boolean> {
  if (exitCode !== 1) return exitCode !== 0;
  const { stdout } = await runProgram("tar", ["--version"]);
  return !stdout.includes("GNU tar");
}
