/*
 * Checks that one account's instructions don't show up in another account's choices for the same
 * project.
 */
import { expect, test, vi } from "vitest";

test("keeps the review choices of two accounts for the same project apart", async () => {
  vi.stubGlobal("localStorage", { getItem: () => null, setItem: () => {} });
  // Imported only here, as a static import would run before the storage is replaced.
  const { createReviewChoices } = await import("./review-choices.ts");
  const [mira, tomas] = ["mira@orvane.example", "tomas@orvane.example"].map((account) =>
    createReviewChoices({ account, projectId: "p1" }, () => {}),
  );
  mira!.instruct("Run the tests first.");
  expect(tomas!.read().instructions).toBe("");
  expect(mira!.read().instructions).toBe("Run the tests first.");
});
