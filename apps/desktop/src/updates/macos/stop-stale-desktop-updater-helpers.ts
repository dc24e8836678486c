import { runProgram } from "@orvane/forgebay-core/run-program";

const LISTING_TIMEOUT_MS = 20_000;

/**
 * Ends the helpers that earlier runs of this installation have left, and returns their process ids. Looks up the
 * current helper only after the search, because it may have been replaced meanwhile.
 */
export async function stopStaleDesktopUpdaterHelpers({
  getCurrentHelperPid,
  helperPath,
}: {
  getCurrentHelperPid(): number | undefined;
  helperPath: string;
}): Promise<number[]> {
  const options = ["-x", "-ww", "-o", "pid=", "-o", "command="];
  const { exitCode, stderr, stdout } = await runProgram("/bin/ps", options, { timeoutMs: LISTING_TIMEOUT_MS });
  if (exitCode !== 0) throw new Error(`/bin/ps exited with code ${exitCode}: ${stderr.trim()}`);
  return stdout.split("\n").flatMap((line) => {
    const [, pid, command] = /^ *(\d+) +(.*)$/.exec(line) ?? [];
    if (command !== helperPath && !command?.startsWith(`${helperPath} `)) return [];
    return Number(pid) !== getCurrentHelperPid() && endProcess(Number(pid)) ? [Number(pid)] : [];
  });
}

/** Returns whether the process still existed. */
function endProcess(pid: number): boolean {
  try {
    return process.kill(pid, "SIGTERM");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ESRCH") return false;
    throw error;
  }
}
