/*
 * Decides whether a rescan can go on in the agent's earlier thread. The checks before the run
 * catch what can be seen from the saved state and the disk; `isMissingRolloutError` recognises the
 * case in which only the CLI notices that the thread is gone.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { findCodexRolloutPathForThreadId } from "@orvane/init-prep/selection/find-codex-rollout-path-for-thread-id";
import type { CategoryScan } from "./category-scan.ts";
import type { CategoryScanLog, StaleResumeReason } from "./category-scan-log.ts";

/** Returns an earlier scan's thread, in which the agent remembers what it has seen. Null if it can't be resumed. */
export async function chooseThreadToResume(scan: CategoryScan, log: CategoryScanLog): Promise<string | null> {
  const threadId = scan.resumeThread?.codexThreadId;
  if (!threadId) return null;
  const reason = await findStaleResumeReason(scan, threadId);
  if (!reason) return threadId;
  await log.noteStaleResume(scan, { reason, staleThreadId: threadId });
  return null;
}

async function findStaleResumeReason(
  { codexAuthHome, proxyOptions, resumeThread }: CategoryScan,
  threadId: string,
): Promise<StaleResumeReason | null> {
  // A saved value that is missing can't mismatch, so its check is skipped. The search on disk
  // comes last, after the plain comparisons.
  const { codexHome, executionPath } = resumeThread ?? {};
  if (codexHome && codexHome !== codexAuthHome) return "codex_home_mismatch";
  if (executionPath && executionPath !== (proxyOptions ? "proxy" : "direct")) return "execution_path_mismatch";
  const rolloutPath = await findCodexRolloutPathForThreadId({ codexHome: codexAuthHome, threadId });
  return rolloutPath ? null : "missing_rollout_preflight";
}

/**
 * With the `m` flag, the message may stand on any line of a longer error output.
 */
const MISSING_ROLLOUT =
  /^(?:Codex scan failed: |Error: )?thread\/resume: thread\/resume failed: no rollout found for thread id ([\da-f-]{36}) \(code -32600\)$/im;

/** Whether the CLI has failed because it couldn't find the thread. */
export function isMissingRolloutError(error: unknown, threadId: string): boolean {
  // Without a match, `missingId` is undefined and the result is false.
  const [, missingId] = MISSING_ROLLOUT.exec(errorMessage(error)) ?? [];
  return missingId?.toLowerCase() === threadId.toLowerCase();
}
