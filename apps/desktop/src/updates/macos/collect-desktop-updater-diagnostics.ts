/*
 * Builds a plain text report from three sources that are read at the same time: the bundle's owner
 * and mode with the user's groups, the process list, and the system log. Programs run through
 * runCommand, which turns a nonzero exit code into an exception. The describing functions turn
 * exceptions into a line of text, so a failed part leaves the others intact.
 */
import { stat } from "node:fs/promises";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { runProgram } from "@orvane/forgebay-core/run-program";

const COMMAND_TIMEOUT_MS = 20_000;
/**
 * Far above the amount of log text that is kept, because the log is cut after all of it has been
 * read.
 */
const COMMAND_MAX_BUFFER_BYTES = 64 * 1024 * 1024;
const MAX_SYSTEM_LOG_CHARS = 512 * 1024;
const SYSTEM_LOG_WINDOW = "2h";
/** Names that find programs outside this bundle: the installer, and the updaters of other installations. */
const UPDATER_PROCESS_MARKERS = ["OrvaneSparkleUpdater", "org.sparkle-project"];
const SPARKLE_LOG_PREDICATE = [
  'process == "OrvaneSparkleUpdater"',
  'process == "Autoupdate"',
  'process == "Updater"',
  'subsystem BEGINSWITH "org.sparkle-project"',
].join(" OR ");

type Run = typeof runProgram;

/** Collects facts that may explain a failed update, as text for a crash report. A part that's missing says why. */
export async function collectDesktopUpdaterDiagnostics({
  bundlePath,
  run = runProgram,
}: {
  bundlePath: string;
  run?: Run;
}): Promise<string> {
  const collectedAt = new Date().toISOString();
  const [bundle, processes, log] = await Promise.all([
    describeBundle(bundlePath, run),
    describeUpdaterProcesses(bundlePath, run),
    describeSparkleSystemLog(run),
  ]);
  return [
    `orvane desktop updater diagnostics, collected ${collectedAt}`,
    `== App bundle ==\n${bundle}`,
    `== Updater processes ==\n${processes}`,
    `== Sparkle system log (last ${SYSTEM_LOG_WINDOW}) ==\n${log}`,
  ].join("\n\n");
}

/** Lists what decides whether this user may replace the bundle. */
async function describeBundle(path: string, run: Run): Promise<string> {
  // The mask drops the file type bits, so a folder with mode 0o40755 shows as 755.
  const owner = await stat(path).then(
    ({ mode, uid }) => `owner uid: ${uid}, mode: ${(mode & 0o7777).toString(8)}`,
    (error) => `stat failed: ${errorMessage(error)}`,
  );
  // Whole names are compared, so a group that merely contains the word admin doesn't count.
  const admin = await runCommand(run, "/usr/bin/id", ["-Gn"]).then(
    (groups) => `admin: ${groups.split(/\s+/).includes("admin") ? "yes" : "no"}`,
    (error) => `id -Gn failed: ${errorMessage(error)}`,
  );
  return [`path: ${path}`, owner, `current uid: ${process.getuid?.()}`, admin].join("\n");
}

async function describeUpdaterProcesses(bundlePath: string, run: Run): Promise<string> {
  const markers = [bundlePath, ...UPDATER_PROCESS_MARKERS];
  try {
    // -ww keeps ps from cutting long command lines, in which the markers are looked for.
    const output = await runCommand(run, "/bin/ps", ["-ax", "-ww", "-o", "pid,ppid,lstart,command"]);
    const [header, ...rows] = output.trimEnd().split("\n");
    const found = rows.filter((row) => markers.some((marker) => row.includes(marker)));
    return [header, ...(found.length ? found : ["(none)"])].join("\n");
  } catch (error) {
    return `ps failed: ${errorMessage(error)}`;
  }
}

async function describeSparkleSystemLog(run: Run): Promise<string> {
  const options = ["--last", SYSTEM_LOG_WINDOW, "--style", "compact", "--predicate", SPARKLE_LOG_PREDICATE];
  try {
    const text = (await runCommand(run, "/usr/bin/log", ["show", ...options])).trimEnd();
    // The end is kept, since log show prints the newest entries last.
    if (text.length <= MAX_SYSTEM_LOG_CHARS) return text;
    return `[kept the last ${MAX_SYSTEM_LOG_CHARS} characters]\n${text.slice(-MAX_SYSTEM_LOG_CHARS)}`;
  } catch (error) {
    return `log show failed: ${errorMessage(error)}`;
  }
}

async function runCommand(run: Run, command: string, args: readonly string[]): Promise<string> {
  const limits = { maxBuffer: COMMAND_MAX_BUFFER_BYTES, timeoutMs: COMMAND_TIMEOUT_MS };
  const { exitCode, stderr, stdout } = await run(command, args, limits);
  if (exitCode === 0) return stdout;
  // An empty stderr is filtered out, so the message then has no trailing line break.
  throw new Error([`${command} exited with code ${exitCode}.`, stderr.trim()].filter(Boolean).join("\n"));
}
