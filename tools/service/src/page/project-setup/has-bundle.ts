import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import type { ReviewChoices } from "./approval.ts";

/** Whether a bundle is made or there that holds what the person has approved last. */
export function hasBundle(
  { bundle, phase, setupReviewState }: DesktopLocalPrepSnapshot,
  { approval }: ReviewChoices,
): boolean {
  const approvedAt = approval?.setupReviewState.sections[0]?.approvedAt;
  if (phase === "uploading_bundle") return true;
  const isOfApproval = !!approvedAt && setupReviewState?.sections[0]?.approvedAt === approvedAt;
  return isOfApproval && (!!bundle || phase === "packaging_bundle");
}
