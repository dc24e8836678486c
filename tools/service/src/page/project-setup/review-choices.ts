import type { SetupReviewItem, SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import { flushDrafts, readDraft, saveDraft } from "../drafts.ts";
import { buildApproval, keyOf, type ReviewChoices } from "./approval.ts";

export type ReviewChoiceActions = ReturnType<typeof createReviewChoices>;

const draftOf = (projectId: string) => `review of ${projectId}`;
const NO_CHOICES: ReviewChoices = { travels: {}, instructions: "", approval: null };

/** Keeps what a person decides in a project's review, also for the next page. Every change takes the approval back. */
export function createReviewChoices(projectId: string, onChange: () => void) {
  const id = draftOf(projectId);
  const read = (): ReviewChoices => JSON.parse(readDraft(id) || "null") ?? NO_CHOICES;
  const change = (patch: Partial<ReviewChoices>) => {
    saveDraft(id, JSON.stringify({ ...read(), approval: null, ...patch }));
    onChange();
  };
  return {
    read,
    choose: (item: SetupReviewItem, travels: boolean) =>
      change({ travels: { ...read().travels, [keyOf(item)]: travels } }),
    instruct: (instructions: string) => change({ instructions }),
    approve(review: SetupReviewState): void {
      change({ approval: buildApproval(review, read()) });
      flushDrafts();
    },
    withdraw: () => change({}),
  };
}

/** For a project that is given up. */
export function forgetReviewChoices(projectId: string): void {
  saveDraft(draftOf(projectId), "");
}
