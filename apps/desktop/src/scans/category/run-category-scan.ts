/*
 * Carries the scan of one category from its prompt file to a finished output. `runAttempts` picks
 * a thread and calls the agent up to three times, while `runCategoryScan` around it reports
 * success, logs failures and turns them into errors that can be explained to the user. The log is
 * created once per scan and shared by the attempts, so that later ones still record why an old
 * thread was dropped.
 */
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import type { ScanOutput } from "@orvane/init-prep/plan/setup-plan";
import { CATEGORY_COPY } from "../codex-run/scan-log-files.ts";
import { serializeErrorLike } from "../diagnostic-text.ts";
import { explainScanFailure } from "../explain-scan-failure.ts";
import { createDesktopLocalCodexScanIncompleteError, isAbortError, throwIfAborted } from "../scan-errors.ts";
import type { CategoryScan } from "./category-scan.ts";
import { type CategoryScanLog, createCategoryScanLog } from "./category-scan-log.ts";
import { chooseThreadToResume, isMissingRolloutError } from "./choose-thread-to-resume.ts";
import { runScanAttempt, type ScanAttempt } from "./run-scan-attempt.ts";

/** Runs the agent for one category, and once more if it hasn't seen everything. */
export async function runCategoryScan<Category extends DesktopInitScanCategory>(
  scan: CategoryScan<Category>,
): Promise<ScanOutput<Category>> {
  const { assetPaths, category, codexAuthHome, onScanUpdate, outputPath, signal } = scan;
  const executionPath = scan.proxyOptions ? "proxy" : "direct";
  throwIfAborted(signal);
  await ensurePrivateFolder(dirname(outputPath));
  const promptBase = await readFile(assetPaths[category].promptPath, "utf8");
  const log = createCategoryScanLog();
  try {
    const { output, threadId } = await runAttempts(scan, promptBase, log);
    // A scan cancelled during its last attempt must not be announced as ready for review.
    throwIfAborted(signal);
    await onScanUpdate?.(category, {
      status: "reviewable",
      codexThreadId: threadId,
      codexHome: codexAuthHome,
      executionPath,
      outputPath,
      latestMessage: null,
      error: null,
    });
    return output;
  } catch (error) {
    // Cancelling is no failure, so it is neither logged nor explained.
    if (isAbortError(error)) throw error;
    // Ignores a failure to write the log, as on a full disk: the scan's own error is the one to report.
    await log.note({ finalError: serializeErrorLike(error), failedAt: new Date().toISOString() }).catch(() => {});
    throw explainScanFailure(error, executionPath);
  }
}

async function runAttempts<Category extends DesktopInitScanCategory>(
  scan: CategoryScan<Category>,
  promptBase: string,
  log: CategoryScanLog,
): Promise<ScanAttempt<Category>> {
  // Blank feedback becomes null, which the prompt treats as none.
  const feedback = scan.feedback?.trim() || null;
  const request = { feedback, log, promptBase };
  const savedThreadId = await chooseThreadToResume(scan, log);
  const attempt = await runScanAttempt(scan, { ...request, attemptNumber: 1, resumeThreadId: savedThreadId }).catch(
    async (error) => {
      // Only the loss of the saved thread allows a fresh start. Other errors end the scan, and so
      // does an error of the second attempt, which this handler doesn't cover.
      if (!savedThreadId || !isMissingRolloutError(error, savedThreadId)) throw error;
      await log.noteStaleResume(scan, { error, reason: "missing_rollout_runtime", staleThreadId: savedThreadId });
      return runScanAttempt(scan, { ...request, attemptNumber: 2, resumeThreadId: null });
    },
  );
  if (attempt.output.scanFullyCompleted) return attempt;

  await log.note({ incompleteScanRetriedAt: new Date().toISOString() });
  const { kind } = CATEGORY_COPY[scan.category];
  // Goes on in the thread that just answered, even if it isn't the saved one. The number follows
  // the last attempt: 2 as a rule, 3 if the saved thread was lost.
  const last = await runScanAttempt(scan, {
    ...request,
    attemptNumber: attempt.attemptNumber + 1,
    feedback: [feedback, buildIncompleteScanRetryFeedback(kind)].filter(Boolean).join("\n\n"),
    resumeThreadId: attempt.threadId,
  });
  if (last.output.scanFullyCompleted) return last;
  // An output that is still incomplete is never returned; the caller gets an error.
  throw createDesktopLocalCodexScanIncompleteError({ kind });
}

function buildIncompleteScanRetryFeedback(kind: string): string {
  return `${kind} did not finish the previous scan.
The structured output set scanFullyCompleted to false, which means the desktop setup flow cannot use it yet.
Re-run the scan, fill in any missing fields, and return JSON with scanFullyCompleted set to true only if the scan is actually complete.`;
}
