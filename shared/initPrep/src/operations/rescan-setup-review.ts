import type { LocalPrepContext } from "../context/local-prep-context.ts";
import { normalizeSetupReviewRescanRequest } from "../plan/setup-review-rescan.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { RepeatScans } from "./repeat-scans.ts";
import type { RescanRequest, Sent } from "./requests.ts";

/** Scans again with the person's feedback on the findings. Codex resumes its earlier threads. */
export function createRescanSetupReview({ repeatScans }: { repeatScans: RepeatScans }) {
  return async function rescanSetupReview(
    context: LocalPrepContext,
    request: Sent<RescanRequest>,
  ): Promise<AnyLocalPrepSnapshot> {
    const rescan = normalizeSetupReviewRescanRequest(request.rescanRequest);
    const { feedback, scanCategories, scope } = rescan;
    return repeatScans(context, request, {
      operation: "rescan_setup_review",
      rescan,
      texts: {
        committed: "Cannot rescan setup after upload is committed.",
        started:
          scope === "global"
            ? "Rescanning setup requirements with feedback."
            : "Rescanning selected setup requirement with feedback.",
        needsAttention: "Desktop setup review rescan needs attention.",
        endedWithFailures: "Review completed scan results and rescan failed sections before provisioning.",
      },
      chooseOptions: (scanState) => ({
        feedbackByCategory: Object.fromEntries(scanCategories.map((category) => [category, feedback])),
        resumeThreadStatesByCategory: Object.fromEntries(
          scanCategories.map((category) => {
            const { codexHome, codexThreadId, executionPath } = scanState[category];
            return [category, { codexHome, codexThreadId, executionPath }];
          }),
        ),
      }),
    });
  };
}
