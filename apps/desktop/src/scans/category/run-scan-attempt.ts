/*
 * Runs a single attempt at a category's scan and returns the parsed answer. The prompt and the log
 * paths are made first, then the start record is logged and the status published, and only then
 * does the CLI run. The CLI writes its answer to outputPath, and readAnswer picks it up there
 * after the run has succeeded. A failed or cancelled run throws before that, so an older answer in
 * the same file isn't taken for a new one.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { readScanOutput } from "@orvane/init-prep/plan/scan-output";
import type { ScanOutput } from "@orvane/init-prep/plan/setup-plan";
import type { ScanStatusUpdate } from "@orvane/init-prep/scans/scan-runner";
import { buildFocusedScanPrompt } from "../build-focused-scan-prompt.ts";
import {
  buildStructuredOutputInitialArgs,
  buildStructuredOutputResumeArgs,
  LOCAL_SCAN_SANDBOX_MODE,
} from "../codex-run/codex-exec-args.ts";
import { runManagedCodexExec } from "../codex-run/run-managed-codex-exec.ts";
import { CATEGORY_COPY, createScanLogPaths } from "../codex-run/scan-log-files.ts";
import { LOG_TAG } from "../log-tag.ts";
import type { CategoryScan } from "./category-scan.ts";
import type { CategoryScanLog } from "./category-scan-log.ts";

export interface ScanAttemptRequest {
  attemptNumber: number;
  /**
   * Goes into the prompt. A non-empty text also changes the published status from "running" to
   * "rescanning".
   */
  feedback: string | null;
  log: CategoryScanLog;
  /** The text of the category's prompt file. */
  promptBase: string;
  resumeThreadId: string | null;
}

export interface ScanAttempt<Category extends DesktopInitScanCategory> {
  attemptNumber: number;
  output: ScanOutput<Category>;
  /**
   * The resumed thread's id stands in when the run reports none, so this is null only without
   * either.
   */
  threadId: string | null;
}

/** Runs the agent once and reads its answer. */
export async function runScanAttempt<Category extends DesktopInitScanCategory>(
  scan: CategoryScan<Category>,
  { attemptNumber, feedback, log, promptBase, resumeThreadId }: ScanAttemptRequest,
): Promise<ScanAttempt<Category>> {
  const { category, codexAuthHome, logDir, outputPath, proxyOptions, repoRoot } = scan;
  const { schemaPath } = scan.assetPaths[category];
  // Takes attemptId out, so that the rest can be spread into the run's options as its log paths.
  const { attemptId, ...logPaths } = createScanLogPaths({ category, logDir });
  const prompt = buildFocusedScanPrompt({ ...scan, promptBase, retryFeedback: feedback });
  await log.begin(logPaths.metaLogPath, {
    category,
    kind: CATEGORY_COPY[category].kind,
    projectId: scan.projectId,
    scanAttemptId: attemptId,
    attemptNumber,
    createdAt: new Date().toISOString(),
    cwd: repoRoot,
    logDir,
    schemaPath,
    outputPath,
    sandboxMode: LOCAL_SCAN_SANDBOX_MODE,
    scanFocus: scan.scanFocus,
    prompt,
    resumedFromThreadId: resumeThreadId,
    retryFeedback: feedback,
  });

  const publish = async (latestMessage: string | null) => {
    const update: ScanStatusUpdate = {
      status: feedback ? "rescanning" : "running",
      codexHome: codexAuthHome,
      executionPath: proxyOptions ? "proxy" : "direct",
      outputPath,
      latestMessage,
      error: null,
    };
    await scan.onScanUpdate?.(category, update);
  };
  // Awaited, so a failure to publish here ends the attempt before the CLI starts. Later updates
  // may get lost without harm to the run.
  await publish(null);

  const files = { outputPath, schemaPath, skipGitRepoCheck: !scan.projectRootIsGitRepo };
  // The order of the spreads matters: args and cwd must win over fields of the same name in scan.
  // The prompt stays last, because the run leaves the last argument out of its log.
  const run = await runManagedCodexExec({
    ...scan,
    ...logPaths,
    args: resumeThreadId
      ? [...buildStructuredOutputResumeArgs(files), resumeThreadId, prompt]
      : [...buildStructuredOutputInitialArgs(files), prompt],
    cwd: repoRoot,
    // Must not block the reading of the CLI's output, so the promise isn't awaited. Its failure is
    // caught here, or it would become an unhandled rejection.
    onProgress: (text) =>
      void publish(text).catch((error) =>
        console.warn(LOG_TAG, "setup scan progress lost", { category, error: errorMessage(error) }),
      ),
  });
  return { attemptNumber, output: await readAnswer(category, outputPath), threadId: run.threadId ?? resumeThreadId };
}

async function readAnswer<Category extends DesktopInitScanCategory>(category: Category, outputPath: string) {
  try {
    // Without await, a rejection would leave the function past the catch block.
    return await readScanOutput(category, outputPath);
  } catch (error) {
    // Replaces the parser's message, which quotes the answer.
    throw error instanceof SyntaxError ? new Error("Codex gave an answer that can’t be used. Try again.") : error;
  }
}
