/*
 * Carries out one run of the CLI, from its arguments and environment to its logs and result. Each
 * line of stdout and stderr goes through its own reader into one shared events object, which also
 * passes progress on to the caller. When the process has ended, the exit code and these events
 * decide whether the run has failed. The meta log gets a record before the start and another at
 * the end, and only after that does a cancelled or failed run throw.
 */
import { open } from "node:fs/promises";
import { dirname } from "node:path";
import { ensurePrivateFolder, PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import type { ScanProxyOptions } from "@orvane/init-prep/scans/scan-runner";
import { buildManagedCodexCommand } from "../../managed-codex/build-managed-codex-command.ts";
import { truncateDiagnosticText } from "../diagnostic-text.ts";
import { throwIfAborted } from "../scan-errors.ts";
import { buildCodexExecEnv } from "./build-codex-exec-env.ts";
import { createCodexEvents } from "./codex-events.ts";
import {
  buildCodexExecHeadArgs,
  CODEX_EXEC_GUARD_ARGS,
  CODEX_INIT_DIRECT_EXEC_MODEL,
  CODEX_INIT_PROXY_EXEC_MODEL,
  LOCAL_SCAN_SANDBOX_MODE,
} from "./codex-exec-args.ts";
import { createOutputReader } from "./create-output-reader.ts";
import { findCodexFailure } from "./find-codex-failure.ts";
import { runCodexProcess } from "./run-codex-process.ts";
import { appendMetaLogPatch, type ScanLogPaths } from "./scan-log-files.ts";

export interface ManagedCodexExecOptions extends ScanLogPaths {
  /** The last argument is the prompt. */
  args: readonly string[];
  codexAuthHome: string;
  cwd: string;
  /**
   * Null makes the run fail before it creates any folder or log.
   */
  managedCodexEntryPath: string | null;
  /** Must not block. */
  onProgress?: ((text: string) => void) | null;
  /**
   * Null means a direct run with the sign-in in codexAuthHome. Otherwise the relay's model is
   * used, and the relay's token goes into the environment.
   */
  proxyOptions: ScanProxyOptions | null;
  scanEnv: NodeJS.ProcessEnv;
  signal?: AbortSignal | null;
}

/** Runs the agent with one prompt, however long it takes. Returns the id of its thread. */
export async function runManagedCodexExec(options: ManagedCodexExecOptions): Promise<{ threadId: string | null }> {
  const { codexAuthHome, cwd, managedCodexEntryPath, metaLogPath, onProgress, proxyOptions, signal } = options;
  const { stderrLogPath, stdoutLogPath } = options;
  throwIfAborted(signal);
  if (!managedCodexEntryPath) throw new Error("Desktop setup scans require a managed Codex entrypoint.");
  // open() creates files but no folders, so this has to come first. Only the folder of
  // stdoutLogPath is created here, so stderrLogPath must be in the same one or in another that
  // exists.
  await Promise.all([codexAuthHome, dirname(stdoutLogPath)].map(ensurePrivateFolder));
  // Both files are closed when the function ends, also if it throws.
  await using stdoutLog = await open(stdoutLogPath, "a", PRIVATE_FILE.mode);
  await using stderrLog = await open(stderrLogPath, "a", PRIVATE_FILE.mode);

  const execModel = proxyOptions ? CODEX_INIT_PROXY_EXEC_MODEL : CODEX_INIT_DIRECT_EXEC_MODEL;
  // The caller's arguments come last, since they must follow "exec" and end with the prompt.
  const codexArgs = [...buildCodexExecHeadArgs(execModel), ...CODEX_EXEC_GUARD_ARGS, ...options.args];
  // Throws for a blank relay token, before the log says that a run has started.
  const env = buildCodexExecEnv(options);
  const command = buildManagedCodexCommand({ entryPath: managedCodexEntryPath, args: codexArgs, env });
  // Leaves out the prompt, which is the last argument, and the relay's token, of which only the
  // server's address is noted.
  const startRecord = {
    startedAt: new Date().toISOString(),
    status: "running",
    codexHome: codexAuthHome,
    codexArgs: codexArgs.slice(0, -1),
    executionPath: proxyOptions ? "proxy" : "direct",
    relayBaseUrl: proxyOptions?.relayBaseUrl ?? null,
    stdoutLogPath,
    stderrLogPath,
    execModel,
    sandboxMode: LOCAL_SCAN_SANDBOX_MODE,
  };
  await appendMetaLogPatch(metaLogPath, { codexExec: startRecord });

  const events = createCodexEvents(onProgress);
  // Each stream needs its own reader, or halves of lines from both would get mixed up.
  const stdout = createOutputReader(events.readLine);
  const stderr = createOutputReader(events.readLine);
  const exitCode = await runCodexProcess(command, {
    cwd,
    onStop: () => events.report("Cancelling Codex scan."),
    outputs: { stdout: { log: stdoutLog, reader: stdout }, stderr: { log: stderrLog, reader: stderr } },
    signal,
  });

  // An abort counts even if the answer was complete by then: the status is "failed" and the run
  // throws.
  const stopped = signal?.aborted ?? false;
  const failure = findCodexFailure(events, exitCode);
  const endRecord = {
    finishedAt: new Date().toISOString(),
    status: failure || stopped ? "failed" : "success",
    exitCode,
    finalThreadId: events.threadId,
    turnCompleted: events.turnCompleted,
    turnFailedMessage: events.turnFailedMessage,
    stopped,
    stdoutTail: truncateDiagnosticText(stdout.readEnd()),
    stderrTail: truncateDiagnosticText(stderr.readEnd()),
  };
  // Repeats the start record, so that this entry is complete by itself.
  await appendMetaLogPatch(metaLogPath, { codexExec: { ...startRecord, ...endRecord } });
  // Comes before the failure, because a stopped CLI mostly looks like a failed one, and the caller
  // should learn of the abort instead.
  throwIfAborted(signal);
  if (failure) throw failure;
  return { threadId: events.threadId };
}
