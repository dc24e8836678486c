import type { SetupReviewItem, SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import { flushDrafts, readDraft, saveDraft } from "../drafts.ts";
import { buildApproval, keyOf, type ReviewChoices } from "./approval.ts";

export type ReviewChoiceActions = ReturnType<typeof createReviewChoices>;

/** Includes the account: several accounts may set up the same folder, each with choices of its own. */
export interface ReviewedProject {
  account: string | null;
  projectId: string;
}

const draftOf = ({ account, projectId }: ReviewedProject) => `review of ${projectId} by ${account}`;
const NO_CHOICES: ReviewChoices = { travels: {}, files: {}, instructions: "", approval: null };

/** Keeps what a person decides in a project's review, also after a reload. Every change takes the approval back. */
export function createReviewChoices(project: ReviewedProject, onChange: () => void) {
  const id = draftOf(project);
  const read = (): ReviewChoices => ({ ...NO_CHOICES, ...JSON.parse(readDraft(id) || "null") });
  const change = (patch: Partial<ReviewChoices>) => {
    saveDraft(id, JSON.stringify({ ...read(), approval: null, ...patch }));
    onChange();
  };
  return {
    read,
    choose: (item: SetupReviewItem, travels: boolean) =>
      change({ travels: { ...read().travels, [keyOf(item)]: travels } }),
    /** Takes the path as `toChoicePath` gives it. */
    chooseFile: (path: string, travels: boolean) => change({ files: { ...read().files, [path]: travels } }),
    instruct: (instructions: string) => change({ instructions }),
    approve(review: SetupReviewState): void {
      change({ approval: buildApproval(review, read()) });
      flushDrafts();
    },
    withdraw: () => change({}),
  };
}

/** Call it when the project is given up. */
export function forgetReviewChoices(project: ReviewedProject): void {
  saveDraft(draftOf(project), "");
}
