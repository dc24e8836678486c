import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { ReviewChoices } from "./approval.ts";

/** Whether there is a bundle of what the person approved last, or one is being made. */
export function hasBundle(
  { bundle, phase, setupReviewState }: DesktopLocalPrepSnapshot,
  { approval }: ReviewChoices,
): boolean {
  const approvedAt = approval?.setupReviewState.sections[0]?.approvedAt;
  if (phase === "uploading_bundle") return true;
  const isOfApproval = !!approvedAt && setupReviewState?.sections[0]?.approvedAt === approvedAt;
  return isOfApproval && (!!bundle || phase === "packaging_bundle");
}
