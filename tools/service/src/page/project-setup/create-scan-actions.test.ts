/*
 * Checks which sections `repeatFailed` asks the client to scan again when two sections share one
 * scan category.
 */
import type { RepoIdentity } from "@orvane/init-prep/project/repo-identity";
import type { DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { expect, test, vi } from "vitest";
import { createScanActions } from "./create-scan-actions.ts";

test("scans a failed section again, even if the same scan has since succeeded for another section", async () => {
  const rescanSetupReview = vi.fn();
  vi.stubGlobal("desktopInit", { rescanSetupReview });
  // The scan's own row is fine, so only the failed section can reveal that something has to be
  // repeated.
  const snapshot = {
    phase: "awaiting_setup_review",
    scanState: { services: { category: "services", status: "reviewable", error: null } },
    setupReviewState: {
      sections: [
        { section: "app_entrypoints", scanCategory: "services", status: "reviewable" },
        { section: "services", scanCategory: "services", status: "failed" },
      ],
    },
  } as unknown as DesktopLocalPrepSnapshot;
  const ask = async (request: () => Promise<unknown>) => void (await request());
  await createScanActions({ ask, readSnapshot: () => snapshot, repo: {} as RepoIdentity }).repeatFailed();
  // The row has no error and so doesn't count as interrupted, which leads to a rescan instead of a
  // retry. It names the failed section alone, though the category serves both.
  const rescanRequest = { scope: "section", sections: ["services"], scanCategories: ["services"] };
  expect(rescanSetupReview).toHaveBeenCalledWith(
    expect.objectContaining({ rescanRequest: expect.objectContaining(rescanRequest) }),
  );
});
