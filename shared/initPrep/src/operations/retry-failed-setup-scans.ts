import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { normalizeSetupReviewRetryFailedScansRequest } from "../plan/setup-review-rescan.ts";
import type { ScanBatches } from "../scans/scan-batches.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { assertRetryableInterruptedScanCategories } from "../state/scan-rows.ts";
import type { RepeatScans } from "./repeat-scans.ts";
import type { RetryScansRequest, Sent } from "./requests.ts";

/** Repeats scans that were stopped or interrupted. If a batch of scans is running, they join it. */
export function createRetryFailedSetupScans({
  batches,
  repeatScans,
}: {
  batches: ScanBatches;
  repeatScans: RepeatScans;
}) {
  return async function retryFailedSetupScans(
    context: LocalPrepContext,
    request: Sent<RetryScansRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const rescan = normalizeSetupReviewRetryFailedScansRequest(request.retryRequest);
    const { scanCategories } = rescan;
    const retryInBatch = batches.findRetry(context);
    if (retryInBatch) {
      const { scanState } = await context.requireState();
      assertRetryableInterruptedScanCategories({ scanCategories, scanState });
      await retryInBatch(scanCategories);
      return context.describeState(await context.requireState());
    }
    return repeatScans(context, request, {
      operation: "retry_failed_setup_scans",
      rescan,
      texts: {
        committed: "Cannot retry setup scans after upload is committed.",
        started: scanCategories.length === 1 ? "Retrying interrupted setup scan." : "Retrying interrupted setup scans.",
        needsAttention: "Desktop setup scan retry needs attention.",
        endedWithFailures: "Review completed scan results and retry failed scans before provisioning.",
      },
      chooseOptions(scanState) {
        assertRetryableInterruptedScanCategories({ scanCategories, scanState });
        return { preserveInterruptedFailuresWithoutCompleted: true };
      },
    });
  };
}
