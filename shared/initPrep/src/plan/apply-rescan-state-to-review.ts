import type { SetupReviewRescan } from "./setup-review-rescan.ts";
import type { SetupReviewState } from "./setup-review-state.ts";

/** Marks what is being scanned again. Until the scan has ended, the review shows what was there before. */
export function applyRescanStateToReview({
  rescanRequest: { scope, sections },
  reviewState,
}: {
  rescanRequest: Pick<SetupReviewRescan, "scope" | "sections">;
  reviewState: SetupReviewState | null;
}): SetupReviewState | null {
  return (
    reviewState && {
      ...reviewState,
      ...(scope === "global" && { globalFeedbackDraft: "", globalFeedbackOpen: false }),
      sections: reviewState.sections.map((section) =>
        sections.includes(section.section)
          ? {
              ...section,
              status: "rescanning",
              errorCode: null,
              errorMessage: null,
              errorReason: null,
              errorRetryable: false,
              feedbackDraft: "",
              feedbackOpen: false,
              approvedAt: null,
            }
          : section,
      ),
      updatedAt: new Date().toISOString(),
    }
  );
}
